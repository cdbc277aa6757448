#pragma once

#include "builder/sessions.h"

namespace tavro {

// Carries out the `do` of a step, {op, ..}, on the session's connector and with the person's rights, and gives the
// operation's own answer. Refuses an op that the session's phase does not allow, and arguments of the wrong kind.
Json builder_op(const BuilderCall& call, const BuilderSession& session, JsonView action);

}  // namespace tavro
