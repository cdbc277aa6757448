#pragma once

#include "base/json.h"

namespace tavro {

// Secrets are bound to the places that they were entered for, because whoever may change a definition must not learn
// them. True when the changed definition would send one
// - to a scheme, host and port that the stored one does not name,
// - into the link of an OAuth sign-in, which leads to any host,
// - into a login request, whose path, headers and body are free: it could be a message to the definition's author, or
// - as the cookies or headers of a session, which pass through a browser that may be the author's,
// and the stored definition does not send that secret there.
bool sends_secrets_elsewhere(const Json& stored, const Json& changed);

}  // namespace tavro
