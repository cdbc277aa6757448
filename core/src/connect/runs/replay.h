#pragma once

#include <chrono>
#include <optional>
#include <stop_token>
#include <string>

#include "base/json.h"
#include "policy/caller.h"

namespace tavro {

struct Replay {
    std::string connector;
    std::string stream;
    const Json& fixtures;  // {"GET /path" or "/path": {status, body}}
    std::optional<std::string> cursor = {};
    std::chrono::seconds computing_time;
};

// The tool `connector_test`: runs a stream's code on recorded answers and shows what it emits and how that maps. Makes
// no request, needs no secret and writes nothing. Needs `schema`.
Json connector_test(const Caller& caller, const Replay& replay, std::stop_token cancel = {});

}  // namespace tavro
