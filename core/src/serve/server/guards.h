#pragma once

#include <optional>

#include "api/route.h"

namespace tavro {

// Lets the call pass, or gives the refusal to answer. A pass of the administration guard sets the call's caller and,
// where it had to open the request's workspace, its store.
std::optional<net::Response> refuse(const Guard& guard, RouteCall& call);

// Helps whoever wonders why a client gets a 401. Logs 10 refusals a minute at most.
void log_refused_token(ServerState& server, const Route& route, const net::Request& request);

// Whether the head shows a token of this server, so that its sender is no stranger. Never waits.
bool shows_token(const Guard& guard, ServerState& server, const net::Request& head);

}  // namespace tavro
