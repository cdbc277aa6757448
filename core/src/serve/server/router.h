#pragma once

#include <vector>

#include "api/route.h"
#include "server/frame.h"

namespace tavro {

class McpEndpoint;

// Every path that the server answers (routes.cpp). The endpoint must outlive the routes.
std::vector<Route> all_routes(const McpEndpoint& mcp);

// Finds a request's route and hands it to the frame (frame.h). A literal segment wins over one in braces, and there is
// no way back from it: a path has the methods of its own routes only.
class Router {
  public:
    Router(ServerState& server, std::vector<Route> routes);
    net::Plan plan(const net::Request& head);

  private:
    struct Path {
        std::vector<std::string_view> segments;
        std::vector<const Route*> routes;
    };
    const Path* find(const std::vector<std::string>& segments) const;

    Frame frame_;
    const std::vector<Route> routes_;
    std::vector<Path> paths_;
};

}  // namespace tavro
