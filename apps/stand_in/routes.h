#pragma once

#include "stand_in/stand_in.h"

namespace tavro::stand_in {

// Finds the request's route, checks its token and runs its handler.
net::Response answer(StandIn& service, const net::Request& request);

}  // namespace tavro::stand_in
