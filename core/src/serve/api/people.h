#pragma once

#include "api/route.h"
#include "store/people.h"

// The people of a workspace, over the administration and the provisioning routes.
namespace tavro::api {

// Whoever passed the guard, for operations that ask for the right to govern.
Person administrator();

Answer people_list(RouteCall& call);
Answer person_save(RouteCall& call);
Answer person_remove(RouteCall& call);

Answer provisioned_person_save(RouteCall& call);
Answer provisioned_person_remove(RouteCall& call);

}  // namespace tavro::api
