#include "api/teams.h"

#include "api/people.h"
#include "govern/teams.h"

namespace tavro::api {

namespace {

Team team_of(const RouteCall& call, const std::string& name) {
    return {.name = name, .description = call.body.text("description"), .members = call.body.texts("members")};
}

Caller member_editor(const RouteCall& call, Store& store) {
    if (call.requester.administrator()) return Caller::unbound(store, {.email = call.requester.actor()});
    return {store, *call.requester.person};
}

}  // namespace

Answer teams(RouteCall& call) { return team_list(administrator(*call.store)); }

Answer team_save(RouteCall& call) { return team_set(member_editor(call, *call.store), team_of(call, call.path[0])); }

Answer team_edit(RouteCall& call) {
    return team_change(member_editor(call, *call.store), call.path[0], changes_in(call, "members"));
}

Answer team_remove(RouteCall& call) { return team_delete(member_editor(call, *call.store), call.path[0]); }

Answer provisioned_teams(RouteCall& call) { return teams_with_sources(call.server.registry.workspace(call.path[0])); }

Answer provisioned_team_save(RouteCall& call) {
    Store& store = call.server.registry.workspace(call.path[0]);
    const auto team = team_of(call, call.path[1]);
    const auto source = call.body.json().contains("source") ? call.body.json("source") : Json(false);
    if (source.is_null()) return team_set_linked(store, team, std::nullopt);
    if (source.is_string()) return team_set_linked(store, team, TeamLink{source, call.body.text("source_ref")});
    return team_set(member_editor(call, store), team);
}

Answer provisioned_team_remove(RouteCall& call) {
    return team_delete_linked(call.server.registry.workspace(call.path[0]), call.path[1]);
}

}  // namespace tavro::api
