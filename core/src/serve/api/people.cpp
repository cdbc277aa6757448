#include "api/handlers.h"

#include "console/overview.h"
#include "govern/hidden_entries.h"
#include "govern/teams.h"

namespace tavro::api {

namespace {

// The name under which the audit records a program that keeps people and rights.
constexpr std::string_view kProvisioning = "provisioning";

Team team_of(const RouteCall& call, const std::string& name) {
    return {.name = name, .description = call.body.text("description"), .members = call.body.texts("members")};
}

// The member `list` of a body that holds changes only: {"<name>": true or false}.
ListChanges changes_in(const RouteCall& call, std::string_view list) {
    ListChanges changes;
    const JsonView given = call.body[list];
    for (const auto& [name, wanted] : given.json().items())
        if (const auto flag = given.maybe_flag(name)) changes.emplace_back(name, *flag);
    return changes;
}

}  // namespace

Answer person_save(AdministratorCall& call) {
    return person_set(call.store, call.path[0], call.body.texts("rights"), call.body.texts("hidden"));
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

Answer team_preview(WorkspaceCall& call) {
    return tavro::team_preview(call.caller, call.path[0], changes_in(call, "members"),
                               call.server.rights_of_newcomers(call.caller.store));
}

Answer team_save(WorkspaceCall& call) { return team_set(call.caller, team_of(call, call.path[0])); }

Answer team_edit(WorkspaceCall& call) { return team_change(call.caller, call.path[0], changes_in(call, "members")); }

Answer team_remove(WorkspaceCall& call) { return team_delete(call.caller, call.path[0]); }

Answer provisioned_teams(ServerCall& call) { return teams_with_sources(call.state.registry.workspace(call.path[0])); }

Answer provisioned_team_save(ServerCall& call) {
    Store& store = call.state.registry.workspace(call.path[0]);
    const auto team = team_of(call, call.path[1]);
    const auto source = call.body.json().contains("source") ? call.body.json("source") : Json(false);
    if (source.is_null()) return team_set_linked(store, team, std::nullopt);
    if (source.is_string()) return team_set_linked(store, team, TeamLink{source, call.body.text("source_ref")});
    return team_set(Caller::administrator(store), team);
}

Answer provisioned_team_remove(ServerCall& call) {
    return team_delete_linked(call.state.registry.workspace(call.path[0]), call.path[1]);
}

}  // namespace tavro::api
