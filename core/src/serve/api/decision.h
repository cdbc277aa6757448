#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "api/route.h"

namespace tavro::api {

// The person whom the guard knows, or, with the administration token, the one whom the body names.
std::string decided_by(const RouteCall& call);

// What a person decides in the console. `decide` gets the name of that person. The decision is reported as a call of
// the tool, refused or not.
Answer decision(RouteCall& call, std::string_view tool, const std::function<Json(const std::string& by)>& decide);

}  // namespace tavro::api
