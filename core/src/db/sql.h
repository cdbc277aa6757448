#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "db/connection.h"

// The only place where names and values become SQL text.
namespace tavro::sql {

// A name in double quotes, embedded ones doubled.
std::string ident(std::string_view name);
// Names joined by ",".
std::string idents(std::span<const std::string> names);
// A text in single quotes, embedded ones doubled.
std::string literal(std::string_view text);

struct Column {
    std::string name;
    std::string type;
    int key_position;  // from 1; 0 when the column is not in the primary key
};
// In the table's order; empty for a table that does not exist.
std::vector<Column> table_columns(db::Connection& db, std::string_view table);

bool table_exists(db::Connection& db, std::string_view name);

// Refuses with "<kind> '<name>' is invalid: ..." what may not name a table, a column, a view and so on.
void check_object_name(std::string_view name, std::string_view kind);

}  // namespace tavro::sql
