#pragma once

#include "api/route.h"

// The downloadable extensions of the default workspace.
namespace tavro::api {

Answer extension_list(ServerCall& call);
// "install", "cancel" or "remove". Answers the list, a moment later.
Answer extension_action(ServerCall& call);

}  // namespace tavro::api
