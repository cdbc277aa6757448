#pragma once

#include <chrono>
#include <stop_token>
#include <string>

#include "base/json_view.h"
#include "net/client.h"

namespace tavro {

// This server's own listener, to which everything from the relay goes. It passes the guards like any other caller.
struct LocalServer {
    int port;
    std::string service_token;

    std::string url(std::string_view scheme, std::string_view path) const;
    net::Headers authorization() const { return {{"authorization", "Bearer " + service_token}}; }
};

// Sends the request of a relay frame to the local server, when it is one that the relay may make, and gives the frame
// that answers it. The request carries the service token, so of the frame's headers only a few are copied.
Json relay_replay_request(JsonView frame, const LocalServer& local, net::HttpClient& http,
                          std::chrono::milliseconds timeout, const std::stop_token& cancel);

// The client from which the request of a relay frame comes; empty when it names none.
std::string relay_client(JsonView frame);

// The frame that answers a request with a refusal.
Json relay_refusal(JsonView frame, int status, std::string_view reason);

}  // namespace tavro
