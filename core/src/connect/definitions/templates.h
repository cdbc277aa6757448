#pragma once

#include <string_view>

#include "base/json.h"
#include "store/people.h"

namespace tavro {

// A worked example that passes connector_define unchanged, with the tables that it would create. The empty name gives
// the list of the templates. Needs `schema`.
Json connector_scaffold(const Person& person, std::string_view name);

}  // namespace tavro
