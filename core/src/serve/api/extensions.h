#pragma once

#include "api/route.h"

// The downloadable extensions, which all workspaces share.
namespace tavro::api {

Answer extension_list(ServerCall& call);
// "install", "cancel" or "remove". Answers the list, a moment later.
Answer extension_action(AdministratorCall& call);

}  // namespace tavro::api
