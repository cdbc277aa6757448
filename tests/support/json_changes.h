#pragma once

#include "base/json.h"

namespace tavro::test {

// Merges changes into a value, object by object. Null removes a member.
void merge(Json& value, const Json& changes);

// What stands at a path such as "/streams/0/name", where a missing member is added. The empty path leads to the value.
Json& at_path(Json& value, std::string_view path);

// The paths to everything in the value.
std::vector<std::string> paths_in(const Json& value);

}  // namespace tavro::test
