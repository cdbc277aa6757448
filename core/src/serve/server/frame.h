#pragma once

#include <string>
#include <vector>

#include "api/route.h"
#include "net/server.h"
#include "server/kept_body.h"

namespace tavro {

// The one way of every request that has a route: body, guard, workspace, handler, answer. A malformed body is refused
// before the guard is asked, with two exceptions that keep strangers from filling the memory or the disk:
//   - A route with `check_head` or `Body::file` passes guard and workspace before its body is read.
//   - The bodies of requests that show no token share 12 MB. Beyond that, the guard refuses them at once.
// Of any other body, all but the last piece waits on the disk.
class Frame {
  public:
    // Removes the files of request bodies that a killed server left in the data folder.
    explicit Frame(ServerState& server);

    // The route must outlive the plan. `path` holds the texts of its {..} segments.
    net::Plan plan(const Route& route, std::vector<std::string> path, const net::Request& head);

  private:
    ServerState& server_;
    BodyRoom bodies_;
    MemoryShares strangers_bodies_{16 * 1024 * 1024};  // of which strangers, as one owner, get three quarters
};

}  // namespace tavro
