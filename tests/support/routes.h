#pragma once

#include <string>

#include "mcp/endpoint.h"
#include "server/router.h"
#include "support/server.h"

namespace tavro::test {

// For whoever waits for the answer where they are.
inline net::Response whole(net::Response response) {
    return response.later ? response.later->answer() : std::move(response);
}

// The routes of a server that has no listener, called by a program that acts for a person in the default workspace.
class Routes {
  public:
    explicit Routes(ServerState& state) : endpoint_(state), router_(state, all_routes(endpoint_)) {
        state.service_digest = sha256(kServiceToken);
    }

    net::Response send(const std::string& person, const std::string& method, const std::string& path,
                       const std::string& body = "{}", const std::string& query = "") {
        const net::Request request{.method = method,
                                   .path = path,
                                   .query = query,
                                   .headers = {{"authorization", "Bearer " + kServiceToken},
                                               {"x-tavro-person", person},
                                               {"x-tavro-workspace", "default"},
                                               {"content-type", "application/json"}},
                                   .body = body};
        const auto plan = router_.plan(request);
        auto refusal = plan.refuse ? plan.refuse(request) : std::nullopt;
        return refusal ? std::move(*refusal) : whole(plan.handle(request));
    }

  private:
    const McpEndpoint endpoint_;
    Router router_;
};

}  // namespace tavro::test
