#pragma once

#include "api/route.h"

// The desktop application's way to the person's account at the vendor, whose tokens it never holds. All of these need
// the guard kLocal, because only a local server has a link.
namespace tavro::api {

Answer account_status(ServerCall& call);
Answer account_login(ServerCall& call);
Answer account_logout(ServerCall& call);
// Stores, deletes or looks up the account's share of a vault's key.
Answer account_vault(ServerCall& call);
// Forwards one request about the account's workspaces.
Answer account_workspaces(ServerCall& call);

}  // namespace tavro::api
