#pragma once

#include "api/route.h"

namespace tavro::api {

// The picture that agents' programs show beside the server's name.
Answer server_icon(RouteCall& call);

}  // namespace tavro::api
