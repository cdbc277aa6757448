#pragma once

#include "api/route.h"

// The routes by which people give connectors their accounts: secrets, connections and OAuth sign-ins. The local ones
// find their workspace by the slug in `workspace`.
namespace tavro::api {

Answer connector_overview(WorkspaceCall& call);

Answer secrets_save(WorkspaceCall& call);
Answer local_secrets_save(WorkspaceCall& call);

Answer connection_action(WorkspaceCall& call);

Answer oauth_start(WorkspaceCall& call);
// Answers a page for every outcome, because a person's browser calls it.
Answer oauth_callback(ServerCall& call);

}  // namespace tavro::api
