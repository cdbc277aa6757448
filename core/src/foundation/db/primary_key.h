#pragma once

#include <string>
#include <vector>

#include "db/sql.h"

namespace tavro::sql {

// The names of the columns that make up the primary key, in the key's order. Empty for a table without one.
std::vector<std::string> primary_key(std::vector<Column> columns);

}  // namespace tavro::sql
