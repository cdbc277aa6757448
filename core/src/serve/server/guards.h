#pragma once

#include <optional>

#include "api/route.h"

namespace tavro {

// Whom a guard let pass.
struct Visitor {
    // As stored in the workspace in which the guard judged. Absent for everybody but a person who passed by their
    // rights.
    std::optional<Person> person;
    Store* store = nullptr;  // of that workspace, where the guard had to open it
};

// Lets the request pass, or gives the refusal to answer.
std::optional<net::Response> refuse(const Guard& guard, ServerState& server, const net::Request& request,
                                    Visitor& visitor);

// Helps whoever wonders why a client gets a 401. Logs 10 refusals a minute at most.
void log_refused_token(ServerState& server, const Route& route, const net::Request& request);

// Whether the head shows a token of this server, so that its sender is no stranger. Never waits.
bool shows_token(const Guard& guard, ServerState& server, const net::Request& head);

}  // namespace tavro
