#pragma once

#include <optional>
#include <stop_token>
#include <string>

#include "base/json.h"
#include "policy/caller.h"

namespace tavro {

struct Providers;

struct Replay {
    std::string connector;
    std::string stream;
    const Json& fixtures;  // {"GET /path" or "/path": {status, body}}
    std::optional<std::string> cursor = {};
};

// The tool `connector_test`: runs a stream's code on recorded answers and shows what it emits and how that maps. Makes
// no request, needs no secret and writes nothing. Ends with the server, and once nobody waits for it. Needs `schema`.
Json connector_test(Providers& providers, const Caller& caller, const Replay& replay, const std::stop_token& stop);

}  // namespace tavro
