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

Answer person_remove(RouteCall& call) { return store_person_remove(*call.store, call.requester.actor(), call.path[0]); }

Answer provisioned_person_save(RouteCall& call) {
    Store& store = call.server.registry.workspace(call.path[0]);
    return person_set(store, call.path[1], call.body.texts("rights"), call.body.texts("hidden"));
}

Answer provisioned_person_remove(RouteCall& call) {
    Store& store = call.server.registry.workspace(call.path[0]);
    return store_person_remove(store, call.requester.actor(), call.path[1]);
}

}  // namespace tavro::api
