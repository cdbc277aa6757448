#pragma once

#include "builder/sessions.h"
#include "definitions/definition_rules.h"

// The reports on what the agent read in an API's documentation. Each function checks the result, puts it into the
// session and moves that to its next phase.
namespace tavro {

void take_docs(BuilderSession& session, JsonView result, const AddressRule& addresses);
void take_auth_methods(BuilderSession& session, JsonView result);
void take_entities(BuilderSession& session, JsonView result);

}  // namespace tavro
