#pragma once

#include "api/route.h"

// Workspaces as a whole: health, list, provisioning, backups.
namespace tavro::api {

// The workspace of a slug of the desktop application; the default one for an empty or unknown slug.
Store& local_store(RouteCall& call, std::string_view slug);

Answer health(RouteCall& call);
Answer workspace_list(RouteCall& call);
Answer workspace_provision(RouteCall& call);
Answer local_space_create(RouteCall& call);
Answer workspace_backup(RouteCall& call);
Answer default_workspace_backup(RouteCall& call);

}  // namespace tavro::api
