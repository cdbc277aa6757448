#pragma once

#include <chrono>
#include <string_view>

#include "base/json.h"
#include "db/connection.h"

namespace tavro {

// Binds the values of a JSON array by position; there must be one for each placeholder.
void bind_parameters(db::Statement& statement, const Json& parameters);

// Interrupts every statement of the connection once the time is over.
void set_time_limit(db::Connection& db, std::chrono::seconds limit);

}  // namespace tavro
