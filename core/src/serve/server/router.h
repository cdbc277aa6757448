#pragma once

#include <memory>
#include <vector>

#include "api/route.h"
#include "net/server.h"

namespace tavro {

// Finds a request's route and carries it through the frame: body, guard, workspace, handler, answer. A literal segment
// wins over one in braces, and there is no way back from it: a path has the methods of its own routes only.
class Router {
  public:
    Router(ServerState& server, std::vector<Route> routes);
    net::Plan plan(const net::Request& head) const;

  private:
    struct Path {
        std::vector<std::string_view> segments;
        std::vector<const Route*> routes;
    };
    const Path* find(const std::vector<std::string>& segments) const;

    ServerState& server_;
    const std::vector<Route> routes_;
    std::vector<Path> paths_;
};

}  // namespace tavro
