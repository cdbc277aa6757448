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

// Records in the audit what became of a request that such a guard let pass. The subject is what was to change: a
// person, a team, a connector.
void record_outcome(const Guard& guard, const Visitor& visitor, std::string_view subject, bool succeeded);

// Helps whoever wonders why a client gets a 401. Logs 10 refusals a minute at most.
void log_refused_token(ServerState& server, const Route& route, const net::Request& request);

// Whether the head shows a token of this server, so that its sender is no stranger. Never waits.
bool shows_token(const Guard& guard, ServerState& server, const net::Request& head);

}  // namespace tavro
