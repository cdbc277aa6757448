#pragma once

#include <optional>
#include <string>

#include "builder/sessions.h"

namespace tavro {

// Checks the agent's report, {kind, result}, against the session's task and moves the session on. Gives a note for the
// agent, if there is one. A refusal names the field that is wrong and changes nothing, except that a check which finds
// a slow stream keeps what it measured.
std::optional<std::string> builder_advance(const BuilderCall& call, const BuilderSession& reported, JsonView report);

}  // namespace tavro
