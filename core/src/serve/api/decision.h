#pragma once

#include <functional>
#include <string_view>

#include "api/route.h"

namespace tavro::api {

// Under whose name a decision is recorded: the person whom the guard knows, or, with the administration token, the one
// whom the body names.
Caller decider(const WorkspaceCall& call);

// What a person decides in the console. The decision is reported as a call of the tool, refused or not.
Answer decision(WorkspaceCall& call, std::string_view tool, const std::function<Json(const Caller& decider)>& decide);

}  // namespace tavro::api
