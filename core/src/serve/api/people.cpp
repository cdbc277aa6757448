#include "api/people.h"

#include "console/overview.h"

namespace tavro::api {

Caller administrator(Store& store) {
    return Caller::unbound(store, {.email = "administrator", .hidden = {}, .client = {}, .rights = {"govern"}});
}

Answer people_list(RouteCall& call) { return console_people(call.reader(*call.store)); }

Answer person_save(RouteCall& call) {
    return person_set(*call.store, call.path[0], call.body.texts("rights"), call.body.texts("hidden"));
}

ListChanges changes_in(const RouteCall& call, std::string_view list) {
    ListChanges changes;
    const JsonView given = call.body[list];
    for (const auto& [name, wanted] : given.json().items())
        if (const auto flag = given.maybe_flag(name)) changes.emplace_back(name, *flag);
    return changes;
}

Answer person_edit(RouteCall& call) {
    return person_change(*call.store, call.path[0], changes_in(call, "rights"), changes_in(call, "hidden"));
}

Answer person_remove(RouteCall& call) { return remove_person(*call.store, call.requester.actor(), call.path[0]); }

Answer provisioned_person_save(RouteCall& call) {
    Store& store = call.server.registry.workspace(call.path[0]);
    return person_set(store, call.path[1], call.body.texts("rights"), call.body.texts("hidden"));
}

Answer provisioned_person_remove(RouteCall& call) {
    Store& store = call.server.registry.workspace(call.path[0]);
    return remove_person(store, call.requester.actor(), call.path[1]);
}

}  // namespace tavro::api
