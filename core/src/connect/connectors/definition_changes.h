#pragma once

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string_view>

#include "base/json.h"
#include "policy/caller.h"

// The changes of a connector's definition. Each needs `schema` and every stored stream whole, and stores a new version
// or nothing at all. `cancel` is the server's stop: it ends the look-up of a host and the making of tables.

namespace tavro {

class LiveConnectors;

// Creates or replaces a connector. It accepts the sign-in "mcp_oauth", so whoever passes on an agent's definition
// calls refuse_mcp_oauth first. A caller who made the definition from the stored one gives that version as
// `replaces`, or 0 when there was none: the change is then refused if another came in between.
Json connector_define(LiveConnectors& live, const Caller& caller, std::string_view name, const Json& spec,
                      std::string_view description, std::stop_token cancel, std::optional<std::int64_t> replaces = {});

// Adds the stream, or replaces the one of its name in place.
Json connector_stream_set(LiveConnectors& live, const Caller& caller, std::string_view connector, const Json& stream,
                          std::stop_token cancel);
Json connector_stream_remove(LiveConnectors& live, const Caller& caller, std::string_view connector,
                             std::string_view stream, std::stop_token cancel);

}  // namespace tavro
