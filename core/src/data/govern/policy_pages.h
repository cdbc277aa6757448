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

// What waits for a person: requests with the oldest first, and review tasks.
Json policy_pending_requests(Store& store);

// Everything that a person sees before they approve a version; the latest one unless given.
Json policy_show(Store& store, const std::string& policy, std::optional<std::int64_t> version);

}  // namespace tavro
