/*
 * Maps team routes to the team operations. Workspace routes act as the caller, whereas
 * provisioning routes name the workspace in the first path segment and the team in the second, and
 * act on the store itself or as its administrator.
 */
#include "api/teams.h"

#include "api/people.h"
#include "govern/teams.h"

namespace tavro::api {

namespace {

Team team_of(const RouteCall& call, const std::string& name) {
    return {.name = name, .description = call.body.text("description"), .members = call.body.texts("members")};
}

}  // namespace

Answer teams(WorkspaceCall& call) { return team_list(call.caller); }

Answer team_preview(WorkspaceCall& call) {
    // The qualified name picks the operation and not this handler of the same name.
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
    // Three cases differ: null saves the team with no link, a text links it to that source, and a
    // missing member becomes false, which falls through to an ordinary save as administrator.
    const auto source = call.body.json().contains("source") ? call.body.json("source") : Json(false);
    if (source.is_null()) return team_set_linked(store, team, std::nullopt);
    if (source.is_string()) return team_set_linked(store, team, TeamLink{source, call.body.text("source_ref")});
    return team_set(Caller::administrator(store), team);
}

Answer provisioned_team_remove(ServerCall& call) {
    return team_delete_linked(call.state.registry.workspace(call.path[0]), call.path[1]);
}

}  // namespace tavro::api
