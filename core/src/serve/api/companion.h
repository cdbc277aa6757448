#pragma once

#include "api/route.h"

namespace tavro::api {

// The WebSocket of the companion extension in a person's browser.
Answer hub_connect(ServerCall& call);

// The desktop window's actions "prepare", "status", "lane" and "forget", for the local owner.
Answer companion_action(AdministratorCall& call);

}  // namespace tavro::api
