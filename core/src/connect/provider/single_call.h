#pragma once

#include <stop_token>
#include <string>

#include "base/json.h"
#include "policy/caller.h"
#include "provider/providers.h"

namespace tavro {

struct SingleCall {
    std::string connector;
    std::string connection;  // a code
    std::string method;
    std::string path;
    Json query;
    Json body;
};

// One reading request, so that an agent learns the shape of a provider's answers. The person needs `read` and must see
// every stream of the connector whole. Nothing but an audit entry is written.
Json connector_call(Providers& providers, const Caller& caller, const SingleCall& call, std::stop_token cancel);

}  // namespace tavro
