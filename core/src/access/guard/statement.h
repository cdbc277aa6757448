#pragma once

#include "base/json.h"
#include "db/connection.h"

namespace tavro {

// Binds the values of a JSON array by position; there must be one for each placeholder.
void bind_parameters(db::Statement& statement, const Json& parameters);

}  // namespace tavro
