#include "api/workspaces.h"

#include "base/text.h"
#include "base/version.h"
#include "store/backups.h"

namespace tavro::api {

namespace {

Answer manual_backup(Store& store) { return Json{{"backup", backup_now(store).filename().string()}}; }

}  // namespace

Answer health(ServerCall& call) {
    return Json{{"ok", true},
                {"encrypted_at_rest", call.state.registry.default_store().encrypted_at_rest()},
                {"version", kVersion}};
}

Answer workspace_list(ServerCall& call) {
    Json names = Json::array();
    for (const auto& store : call.state.registry.list()) names.push_back(store->workspace());
    return Json{{"workspaces", std::move(names)}};
}

Answer workspace_provision(ServerCall& call) {
    return call.state.registry.provision(call.path[0], lower(trim(call.body.text("owner"))));
}

Answer local_space_create(ServerCall& call) {
    return call.state.registry.create_local_workspace(trim(call.body.text("slug")));
}

Answer workspace_backup(AdministratorCall& call) { return manual_backup(call.store); }

Answer default_workspace_backup(ServerCall& call) { return manual_backup(call.state.registry.default_store()); }

}  // namespace tavro::api
