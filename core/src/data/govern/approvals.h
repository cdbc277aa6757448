#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/json.h"
#include "policy/caller.h"
#include "store/store.h"

// Only a person changes what a policy does. An agent gets a link that works once; who opens it sees the policy and
// decides. The link stands for exactly the text and the specification that were tested.
namespace tavro {

// The address is where people reach this server, without a slash at its end.
Json policy_request_activation(const Caller& caller, const std::string& name, std::string_view address);
Json policy_request_retirement(const Caller& caller, const std::string& name, std::string_view address);

struct PolicyDecision {
    std::string policy;
    std::int64_t version = 0;  // as the link says, and the token too
    std::string token;
    bool approve = false;
};
// The decision of a person who manages the workspace and may read `policy_show`. Before a version comes into force it
// is compiled and probed again; a failure leaves the active version as it is. Every decision spends the link, but for
// probes that could not finish: the request then waits on.
Json policy_decide(const Caller& caller, const PolicyDecision& decision);

}  // namespace tavro
