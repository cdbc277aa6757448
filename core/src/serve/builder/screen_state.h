#pragma once

#include "builder/sessions.h"

namespace tavro {

// Everything that the builder's page draws. Of a secret it tells only whether it has a value.
Json builder_screen_state(const BuilderCall& call, const BuilderSession& session);

}  // namespace tavro
