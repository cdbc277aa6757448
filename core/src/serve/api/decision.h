#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "api/route.h"

namespace tavro::api {

// What a person decides in the console. `decide` gets the name of that person: the one whom the guard knows, or, with
// the administration token, the one whom the body names. The decision is reported as a call of the tool, refused or
// not.
Answer decision(RouteCall& call, std::string_view tool, const std::function<Json(const std::string& by)>& decide);

}  // namespace tavro::api
