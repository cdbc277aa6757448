#pragma once

#include "api/route.h"

// Workspaces as a whole: health, list, provisioning, backups.
namespace tavro::api {

Answer health(ServerCall& call);
Answer workspace_list(ServerCall& call);
Answer workspace_provision(ServerCall& call);
Answer local_space_create(ServerCall& call);
// Takes the workspace that the window shows from now on.
Answer local_space_shown(ServerCall& call);
Answer workspace_backup(AdministratorCall& call);

}  // namespace tavro::api
