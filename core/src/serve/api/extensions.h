#pragma once

#include "api/route.h"

// The downloadable extensions of the default workspace.
namespace tavro::api {

Answer extension_list(RouteCall& call);
// "install", "cancel" or "remove". Answers the list, a moment later.
Answer extension_action(RouteCall& call);

}  // namespace tavro::api
