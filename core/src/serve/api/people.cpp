#include "api/people.h"

#include "console/overview.h"
#include "govern/hidden_entries.h"

namespace tavro::api {

namespace {

// The name under which the audit records a program that keeps people and rights.
constexpr std::string_view kProvisioning = "provisioning";

}  // namespace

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

Answer hidden_entries_check(AdministratorCall& call) {
    return Json{{"unknown", unknown_hidden_entries(call.store, call.body.texts("hidden"))}};
}

Answer person_remove(AdministratorCall& call) { return remove_person(call.store, kAdministrator, call.path[0]); }

Answer provisioned_person_save(ServerCall& call) {
    Store& store = call.state.registry.workspace(call.path[0]);
    auto saved = person_set(store, call.path[1], call.body.texts("rights"), call.body.texts("hidden"));
    record_audit(store, kProvisioning, "people_set", "ok", call.path[1]);
    return saved;
}

Answer provisioned_person_remove(ServerCall& call) {
    Store& store = call.state.registry.workspace(call.path[0]);
    auto removed = remove_person(store, kAdministrator, call.path[1]);
    record_audit(store, kProvisioning, "people_remove", "ok", call.path[1]);
    return removed;
}

}  // namespace tavro::api
