#include "api/workspaces.h"

#include <algorithm>

#include "base/text.h"
#include "base/version.h"
#include "jobs/shares.h"
#include "store/backups.h"

namespace tavro::api {

namespace {
// Longer than any request may compute. Where some have waited for so long, and none was taken up meanwhile, the server
// answers nobody.
constexpr auto kLongestSilence = std::chrono::minutes(1);
}  // namespace

Answer health(ServerCall& call) {
    return Json{{"ok", !call.state.pool.is_stuck(kRequests, kLongestSilence)},
                {"encrypted_at_rest", call.state.registry.default_store().encrypted_at_rest()},
                {"version", kVersion}};
}

Answer workspace_list(ServerCall& call) {
    auto& registry = call.state.registry;
    std::vector<std::string> names;
    for (const auto* store : registry.list()) names.push_back(store->workspace());
    // Where there is a window, people know the workspace that it shows, and the default one last of all.
    const auto place = [&, shown = registry.shown_workspace()](const std::string& name) {
        return name == shown ? 0 : name == registry.default_workspace() ? 2 : 1;
    };
    auto ordered = names;
    std::ranges::stable_sort(ordered, {}, place);
    Json choices = Json::array();
    for (const auto& name : ordered) choices.push_back({{"workspace", name}, {"called", registry.called(name)}});
    return Json{{"workspaces", names}, {"choices", std::move(choices)}};
}

Answer workspace_provision(ServerCall& call) {
    return call.state.registry.provision(call.path[0], lower(trim(call.body.text("owner"))));
}

Answer local_space_create(ServerCall& call) {
    return call.state.registry.create_local_workspace(trim(call.body.text("slug")));
}

Answer local_space_shown(ServerCall& call) {
    const auto slug = call.body.maybe_text("workspace");
    if (!slug) throw Error("`workspace` is the text that names the one that shows");
    auto& registry = call.state.registry;
    const auto name = registry.local_workspace(*slug);
    registry.save_shown_workspace(name);
    return Json{{"space", name}};
}

Answer workspace_backup(AdministratorCall& call) {
    return Json{{"backup", make_backup(call.store, "manual").filename().string()}};
}

}  // namespace tavro::api
