#include "api/people.h"

#include "console/overview.h"

namespace tavro::api {

Answer people_list(WorkspaceCall& call) { return console_people(call.caller); }

Answer person_save(AdministratorCall& call) {
    return person_set(call.store, call.path[0], call.body.texts("rights"), call.body.texts("hidden"));
}

ListChanges changes_in(const RouteCall& call, std::string_view list) {
    ListChanges changes;
    const JsonView given = call.body[list];
    for (const auto& [name, wanted] : given.json().items())
        if (const auto flag = given.maybe_flag(name)) changes.emplace_back(name, *flag);
    return changes;
}

Answer person_edit(AdministratorCall& call) {
    return person_change(call.store, call.path[0], changes_in(call, "rights"), changes_in(call, "hidden"));
}

Answer person_remove(AdministratorCall& call) { return remove_person(call.store, kAdministrator, call.path[0]); }

Answer provisioned_person_save(ServerCall& call) {
    Store& store = call.state.registry.workspace(call.path[0]);
    return person_set(store, call.path[1], call.body.texts("rights"), call.body.texts("hidden"));
}

Answer provisioned_person_remove(ServerCall& call) {
    Store& store = call.state.registry.workspace(call.path[0]);
    return remove_person(store, kAdministrator, call.path[1]);
}

}  // namespace tavro::api
