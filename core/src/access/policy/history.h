#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "db/connection.h"
#include "policy/caller.h"
#include "policy/history_pages.h"

namespace tavro {

// The changes of a table's rows as the person's policies show them, newest first: {table, changes, policy}. Only rows
// that the policies let the person see now, only visible columns, every value and every part of the row key through its
// masks. Absent when no policy applies: the history is then told as it is stored.
std::optional<Json> table_history_masked(const Caller& caller, const HistoryRequest& request);

// What a column of that SQL type held. The history has the values of an update as texts, whatever they were.
db::Value recorded_value(std::string text, std::string_view type);

}  // namespace tavro
