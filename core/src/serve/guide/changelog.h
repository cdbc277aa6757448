#pragma once

#include "base/json.h"

namespace tavro {

// What this release of the server can do: {release, engine, changes}.
Json changelog();

}  // namespace tavro
