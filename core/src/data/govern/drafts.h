#pragma once

#include <string>

#include "base/json.h"
#include "policy/caller.h"

// Agents write policies and try them. Nothing here changes what anybody sees: see approvals.h.
namespace tavro {

struct PolicyProposal {
    std::string name;
    std::string kind;       // "team" or "client"
    std::string principal;  // the team, or the agent client
    std::string text;       // the rule in plain words
    Json spec;
};
// Saves the proposal as the policy's latest version, over one that no person approved. One whose specification has
// errors is saved too; the answer names them.
Json policy_propose(const Caller& caller, PolicyProposal proposal);

// Compiles the latest version and runs the leak probes over it.
Json policy_test(const Caller& caller, const std::string& name);

}  // namespace tavro
