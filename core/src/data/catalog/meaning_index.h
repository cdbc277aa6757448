#pragma once

#include <string_view>

#include "db/connection.h"

// What search by meaning keeps about a table, as far as those who drop tables must know it. Both functions run in the
// caller's transaction.
namespace tavro {

// Deletes the table's passages and their vectors.
void delete_table_passages(db::Connection& writer, std::string_view table);

// For a table that is dropped: deletes its definition, its passages and its queued rows. Its triggers go with the
// table.
void forget_meaning_definition(db::Connection& writer, std::string_view table);

}  // namespace tavro
