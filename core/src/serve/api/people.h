#pragma once

#include "api/route.h"
#include "policy/caller.h"

// The people of a workspace, over the administration and the provisioning routes.
namespace tavro::api {

// Whoever passed the guard, for operations that ask for the right to govern.
Caller administrator(Store& store);

Answer people_list(RouteCall& call);
Answer person_save(RouteCall& call);
Answer person_remove(RouteCall& call);

Answer provisioned_person_save(RouteCall& call);
Answer provisioned_person_remove(RouteCall& call);

}  // namespace tavro::api
