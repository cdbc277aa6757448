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

// A type word of agents and connectors, what it is in SQL, and what its columns take, for people. "{c}" stands for the
// quoted column in the check.
struct ColumnType {
    std::string_view word, sql, check, takes;
};
// Null for an unknown word.
const ColumnType* column_type(std::string_view word);

// The definition of one column in CREATE TABLE and ALTER TABLE. The word must be known.
std::string column_ddl(std::string_view name, std::string_view type, bool not_null = false);

// Whether the catalogue has a table, not a view, of this name.
bool catalogued_table(db::Connection& db, std::string_view name);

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
