#pragma once

#include <cstddef>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/json.h"
#include "catalog/visible.h"
#include "db/connection.h"
#include "policy/caller.h"

// The one way by which agents, imports and connectors put rows into a table: by key, all of them or none.
namespace tavro {

// Selects the rows whose column holds one of the values. The values may repeat.
struct Period {
    std::string column;
    std::vector<db::Value> values;
};

struct RowWrite {
    std::string table;
    std::span<const Json> rows = {};       // objects {column: value}
    std::vector<std::string> key_columns;  // the primary key, or unique
    std::string action = "table_upsert";   // the caller's word for it, in refusals
    std::size_t most_rows = 1000;
    std::optional<Period> replaced = {};  // deleted first; needs `destructive`
    // The owner id of a recipe or stream that writes; none for people and agents.
    std::optional<std::string> owner = {};
    bool dry_run = false;
};

// Inserts each row, or updates the columns that it names where its key exists. Gives {table, rows_written,
// rows_deleted}. Needs `write`.
Json upsert_rows(const Caller& caller, const RowWrite& write);

// Rows that all name the same columns, as values in that order. For rows by the ten thousand, where an object for each
// would take too much time and memory.
struct RowValues {
    std::vector<std::string> columns;
    std::size_t count;
    std::function<void(std::size_t number, std::vector<db::Value>& values)> read;
};

// Upserts such rows inside a transaction on the writer. The caller ends it, and rolls it back for a dry run.
Json upsert_values(db::Connection& db, const Sight& sight, const RowWrite& write, const RowValues& rows);

}  // namespace tavro
