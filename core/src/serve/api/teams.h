#pragma once

#include "api/route.h"

// The teams of a workspace, over the administration and the provisioning routes.
namespace tavro::api {

Answer teams(RouteCall& call);
Answer team_save(RouteCall& call);
Answer team_edit(RouteCall& call);
Answer team_remove(RouteCall& call);

Answer provisioned_teams(RouteCall& call);
Answer provisioned_team_save(RouteCall& call);
Answer provisioned_team_remove(RouteCall& call);

}  // namespace tavro::api
