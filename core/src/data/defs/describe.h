#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/json.h"
#include "policy/caller.h"

// What an agent may work with, as it may see it.
namespace tavro {

// Needs `read`. Every table and view with its columns, and the person's own rights and hidden entries. A large
// workspace names the last of them only, so that an agent has room to work.
Json workspace_describe(const Caller& caller);

// Needs `read`. One table or view, with its row count and up to `sample` rows (at most 10).
Json table_describe(const Caller& caller, const std::string& table, std::int64_t sample);

// The columns of a table or view that the caller reads, in its order. Refuses a name that they do not see.
std::vector<std::string> readable_columns(const Caller& caller, const std::string& name);

}  // namespace tavro
