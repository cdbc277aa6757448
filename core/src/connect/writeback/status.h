#pragma once

#include <optional>
#include <string>

#include "base/json.h"
#include "policy/caller.h"

namespace tavro {

// The tool `connector_write_status`, for one connector or all: the streams whose table the caller sees. Needs `read`.
Json connector_write_status(const Caller& caller, const std::optional<std::string>& connector);

// All that a person needs to decide on the streams and on what failed, with the newest other entries. It shows code and
// every value, and therefore only what belongs to streams that the caller sees whole.
Json writeback_overview(const Caller& caller);

}  // namespace tavro
