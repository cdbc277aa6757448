#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "policy/caller.h"

namespace tavro {

// What a person (an e-mail) or any member of a team (its name) effectively sees, table by table, also through an agent
// client unless it is empty.
Json policy_explain(const Caller& caller, std::string_view who, const std::string& client);

}  // namespace tavro
