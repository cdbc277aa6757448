#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "db/connection.h"
#include "policy/caller.h"

// The catalogue of the people's tables, and the definition of new ones.
namespace tavro {

// Whether the catalogue has a table, not a view, of this name.
bool catalogued_table(db::Connection& db, std::string_view name);
// The catalogue's word for the type of a table's column; absent when there is no such column.
std::optional<std::string> type_of_column(db::Connection& db, std::string_view table, std::string_view column);
// What stands in the files of the table's recipe or stream where a number or date has no value, such as "NA".
std::vector<std::string> texts_for_no_value(db::Connection& db, std::string_view table);

// Deletes what search by meaning has computed from the table, in the caller's transaction.
void delete_table_passages(db::Connection& writer, std::string_view table);
// The same for a table that is dropped: its definition and its queued rows go too, and its triggers with the table.
void forget_meaning_definition(db::Connection& writer, std::string_view table);

struct ColumnDefinition {
    std::string name;
    std::string type = "text";
    std::string description;
    bool nullable = true;
};

struct TableDefinition {
    std::string name;
    std::vector<ColumnDefinition> columns;
    std::vector<std::string> primary_key;
    std::string description;
};

// Creates a table, or adds the columns that an existing one lacks; nothing is ever dropped or retyped. Needs `schema`.
Json table_define(const Caller& caller, TableDefinition table);

}  // namespace tavro
