#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json.h"
#include "policy/caller.h"

namespace tavro {

// The changes of a table's rows as the person's policies show them, newest first: {table, changes, policy}. Only rows
// that the policies let the person see now, only visible columns, every value and every part of the row key through its
// masks. Absent when no policy applies: the history is then told as it is stored. Fewer changes than the limit (1 to
// 500) may come back although older visible ones exist.
std::optional<Json> table_history_masked(const Caller& caller, const std::string& table, std::uint64_t limit);

}  // namespace tavro
