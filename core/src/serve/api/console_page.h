#pragma once

#include "api/route.h"

namespace tavro::api {

// The console as one document, joined by the build from console/page/. It holds no data, so it needs no token.
Answer console_page(RouteCall& call);

// Leads whoever opens the server's bare address to the console.
Answer console_link(RouteCall& call);

}  // namespace tavro::api
