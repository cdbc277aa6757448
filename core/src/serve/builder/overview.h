#pragma once

#include "base/json.h"
#include "connections/token_cache.h"
#include "policy/caller.h"

namespace tavro {

// `connectors_overview` with what is being built. A connector whose latest session changed in the last three days and
// is not done gains `phase`, `paused` and `building`; if it does not exist yet, it is listed without a version.
Json connectors_overview_with_builds(TokenCache& tokens, const Caller& caller);

}  // namespace tavro
