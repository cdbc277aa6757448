#pragma once

#include <vector>

#include "api/route.h"
#include "mcp/endpoint.h"

namespace tavro {

// Every path that the server answers. The endpoint must outlive the routes.
std::vector<Route> all_routes(const McpEndpoint& mcp);

}  // namespace tavro
