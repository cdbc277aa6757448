#pragma once

#include <cstdint>
#include <optional>

#include "base/json.h"
#include "catalog/rows.h"
#include "policy/caller.h"

// The two ways in which people and agents change a write-back table.
namespace tavro {

// `table_upsert` on a write-back table: a row without the stream's key creates a record, one with it updates it.
// Where a connector has several accounts, the row's `_connection` names the one that is meant. All rows are written and
// queued, or none. Absent when the person sees no write-back table of that name.
std::optional<Json> writeback_upsert(const Caller& caller, const RowWrite& write);

// The tool `sql_execute`. What it changes in write-back tables is queued, and its answer has the entries.
Json writeback_execute(const Caller& caller, std::string_view sql, const Json& parameters);

}  // namespace tavro
