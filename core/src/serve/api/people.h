#pragma once

#include "api/route.h"

// The people of a workspace, over the administration and the provisioning routes.
namespace tavro::api {

// The member `list` of a body that holds changes only: {"<name>": true or false}.
ListChanges changes_in(const RouteCall& call, std::string_view list);

Answer people_list(WorkspaceCall& call);
Answer person_save(AdministratorCall& call);
Answer person_edit(AdministratorCall& call);
Answer hidden_entries_check(AdministratorCall& call);
Answer person_remove(AdministratorCall& call);

Answer provisioned_person_save(ServerCall& call);
Answer provisioned_person_remove(ServerCall& call);

}  // namespace tavro::api
