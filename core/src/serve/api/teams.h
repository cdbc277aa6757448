#pragma once

#include "api/route.h"

// The teams of a workspace, over the administration and the provisioning routes.
namespace tavro::api {

Answer teams(WorkspaceCall& call);
Answer team_preview(WorkspaceCall& call);
Answer team_save(WorkspaceCall& call);
Answer team_edit(WorkspaceCall& call);
Answer team_remove(WorkspaceCall& call);

Answer provisioned_teams(ServerCall& call);
Answer provisioned_team_save(ServerCall& call);
Answer provisioned_team_remove(ServerCall& call);

}  // namespace tavro::api
