#pragma once

#include <string>
#include <vector>

#include "base/json.h"

namespace tavro {

// The paths of the texts in a connector's definition that look as if they held a token or a password, such as
// "streams[0].code", in the order of the document.
std::vector<std::string> find_secret_fields(const Json& definition);

}  // namespace tavro
