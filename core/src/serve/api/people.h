#pragma once

#include "api/route.h"
#include "policy/caller.h"

// The people of a workspace, over the administration and the provisioning routes.
namespace tavro::api {

// The member `list` of a body that holds changes only: {"<name>": true or false}.
ListChanges changes_in(const RouteCall& call, std::string_view list);

// Whoever passed the guard, for operations that ask for the right to govern.
Caller administrator(Store& store);

Answer people_list(RouteCall& call);
Answer person_save(RouteCall& call);
Answer person_edit(RouteCall& call);
Answer person_remove(RouteCall& call);

Answer provisioned_person_save(RouteCall& call);
Answer provisioned_person_remove(RouteCall& call);

}  // namespace tavro::api
