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

// Selects the rows whose column holds one of the values, of which there are kMostPeriods at most.
struct Periods {
    std::string column;
    std::vector<db::Value> values;
};
inline constexpr std::size_t kMostPeriods = 1000;

struct RowWrite {
    std::string table;
    std::span<const Json> rows = {};       // objects {column: value}
    std::vector<std::string> key_columns;  // the primary key, or unique
    std::string action = "table_upsert";   // the caller's word for it, in refusals
    // The owner id of a recipe or stream that writes; none for people and agents.
    std::optional<std::string> owner = {};
    bool dry_run = false;
};

// Inserts each row, or updates the columns that it names where its key exists. Takes 1,000 rows at most. Gives {table,
// rows_written, rows_deleted}, where rows_written counts all given rows, and `repeated_keys` where some share a key.
// Needs `write`.
Json upsert_rows(const Caller& caller, const RowWrite& write);

// What an answer says where these of the given rows have the key of an earlier one: how many, and which is the first.
Json repeated_keys(const RowWrite& write, const std::vector<std::size_t>& repeated);

// Rows that all name the same columns, as values in that order. For rows by the million, where an object for each would
// take too much time and memory.
struct RowValues {
    std::vector<std::string> columns;
    std::size_t count;
    // Sets the values of one row. False leaves it out.
    std::function<bool(std::size_t number, std::vector<db::Value>& values)> read;
    std::optional<Periods> replaced = {};  // deleted first; needs `destructive`
    bool only_new = false;                 // a row whose key exists stays as it is
};

struct UpsertTally {
    std::size_t inserted = 0, updated = 0;  // rows of the table, each counted once
    std::size_t left = 0;  // rows of the table that stay as they are, because only new ones were asked for
    std::vector<std::size_t> repeated = {};  // the given rows that have the key of an earlier one
    // For each of the replaced periods, in their order.
    std::vector<std::int64_t> deleted = {}, written = {};
};

// Upserts such rows inside a transaction on the writer. The caller ends it, and rolls it back for a dry run.
UpsertTally upsert_values(db::Connection& db, const Sight& sight, const RowWrite& write, const RowValues& rows);

}  // namespace tavro
