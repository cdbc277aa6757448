#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json.h"
#include "policy/caller.h"
#include "store/store.h"

// What agents and approving people read about the policies of a workspace.
namespace tavro {

Json policy_list(const Caller& caller);

// For the person who decides: {pending, tasks, policies}, with the oldest requests first. Needs `read`. The tasks, and
// why a policy is broken, are told only to those who see everything, since they name tables and columns.
Json policy_overview(const Caller& caller);

// Everything that a person sees before they approve a version; the latest one unless given. Refuses anybody
// from whom something is kept.
Json policy_show(const Caller& caller, const std::string& policy, std::optional<std::int64_t> version);

}  // namespace tavro
