#pragma once

#include <set>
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

// The value of an expression as a column of that type stores it: a text of digits becomes a number in a column of
// numbers, and a number its digits in one of texts.
std::string stored_as(std::string_view type, std::string_view expression);

struct Column {
    std::string name;
    std::string type;
    int key_position;  // from 1; 0 when the column is not in the primary key
};
// In the table's order; empty for a table that does not exist.
std::vector<Column> table_columns(db::Connection& db, std::string_view table);
// The names of the columns that make up the primary key, in the key's order. Empty for a table without one.
std::vector<std::string> primary_key(std::vector<Column> columns);

bool table_exists(db::Connection& db, std::string_view name);

// The query, which names this index by INDEXED BY; without that where the index is lacking, since a damaged page can
// keep it from being made (store/schema.cpp).
std::string by_index_if_made(db::Connection& db, std::string_view query, std::string_view index);

// Refuses with "<kind> '<name>' is invalid: ..." what may not name a table, a column, a view and so on. A table or view
// named like one of SQLite's table functions would take its place in every statement of the system.
void check_object_name(std::string_view name, std::string_view kind);

// Refuses a column name of anything but ASCII letters, digits and "_", or of more than 64 bytes; gives it quoted.
std::string plain_column_ident(std::string_view name, std::string_view label);

// The SQL with a blank for each byte of a text, a quoted name or a comment, so that what is left is code.
std::string code_of(std::string_view sql);

// The SQL with "?" for each text and number, and without its comments.
std::string without_values(std::string_view sql);

// The word of ASCII letters, digits and "_" that the text begins with; empty when it begins with anything else.
std::string_view leading_word(std::string_view sql);
// Every such word, in lower case, those inside quotes and comments too.
std::set<std::string> words(std::string_view sql);

}  // namespace tavro::sql
