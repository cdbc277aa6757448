#pragma once

#include <string>
#include <vector>

#include "base/json.h"

namespace tavro {

// The paths of the texts that look as if they held a token or a password, such as "streams[0].code", in the order of
// the document. The names of members are not examined.
std::vector<std::string> find_secret_fields(const Json& value);

}  // namespace tavro
