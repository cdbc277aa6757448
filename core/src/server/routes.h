#pragma once

#include <vector>

#include "api/route.h"

namespace tavro {

// Every path that the server answers.
std::vector<Route> all_routes();

}  // namespace tavro
