#pragma once

#include <cstdint>
#include <string>

#include "base/json.h"
#include "policy/caller.h"

// What an agent may work with, as it may see it. Both need `read`.
namespace tavro {

// Every table with its columns, and the person's own rights and hidden entries.
Json workspace_describe(const Caller& caller);

// One table, with its row count and up to `sample` rows (at most 10).
Json table_describe(const Caller& caller, const std::string& table, std::int64_t sample);

}  // namespace tavro
