#include "api/workspaces.h"

#include "base/text.h"
#include "base/version.h"
#include "store/backups.h"

namespace tavro::api {

namespace {

Answer manual_backup(Store& store) { return Json{{"backup", backup_now(store).filename().string()}}; }

}  // namespace

Store& local_store(RouteCall& call, std::string_view slug) {
    return call.server.registry.workspace(call.server.registry.local_workspace(slug));
}

Answer health(RouteCall& call) {
    return Json{{"ok", true},
                {"encrypted_at_rest", call.server.registry.default_store().encrypted_at_rest()},
                {"version", kVersion}};
}

Answer workspace_list(RouteCall& call) {
    Json names = Json::array();
    for (const auto& store : call.server.registry.list()) names.push_back(store->workspace());
    return Json{{"workspaces", std::move(names)}};
}

Answer workspace_provision(RouteCall& call) {
    return call.server.registry.provision(call.path[0], lower(trim(call.body.text("owner"))));
}

Answer local_space_create(RouteCall& call) {
    return call.server.registry.create_local_workspace(trim(call.body.text("slug")));
}

Answer workspace_backup(RouteCall& call) { return manual_backup(*call.store); }

Answer default_workspace_backup(RouteCall& call) { return manual_backup(call.server.registry.default_store()); }

}  // namespace tavro::api
