#pragma once

#include "api/route.h"

// The routes by which people give connectors their accounts: secrets, connections and OAuth sign-ins. The local ones
// find their workspace by the slug in `workspace`.
namespace tavro::api {

Answer connector_overview(RouteCall& call);
Answer local_connector_overview(RouteCall& call);

Answer secrets_save(RouteCall& call);
Answer local_secrets_save(RouteCall& call);

Answer connection_action(RouteCall& call);
Answer local_connection_action(RouteCall& call);

Answer oauth_start(RouteCall& call);
// Answers a page for every outcome, because a person's browser calls it.
Answer oauth_callback(RouteCall& call);

}  // namespace tavro::api
