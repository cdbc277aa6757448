/*
 * Reports the server's health and lists, creates, shows, backs up and imports workspaces. Most of
 * the work lies in the registry, and the handlers clean the input and shape the answers. An import
 * has its key checked from the request's head and read again when the body is there.
 */
#include "api/handlers.h"

#include <algorithm>

#include "base/files.h"
#include "base/text.h"
#include "base/version.h"
#include "connectors/imported.h"
#include "store/backups.h"

namespace tavro::api {

namespace {

constexpr std::size_t kKeyLength = 64;

std::string transfer_key(const RouteCall& call) {
    auto key = call.header("x-transfer-key");
    if (key.size() != kKeyLength || !unhex(key))
        throw Error("header x-transfer-key: the 64 hexadecimal characters printed by `tavro-core export-space`");
    return key;
}

}  // namespace

Answer health(ServerCall& call) {
    return Json{{"ok", true},
                {"encrypted_at_rest", call.state.registry.default_store().encrypted_at_rest()},
                {"version", kVersion}};
}

Answer workspace_list(ServerCall& call) {
    auto& registry = call.state.registry;
    std::vector<std::string> names;
    for (const auto* store : registry.list()) names.push_back(store->workspace());
    // Where there is a window, people know the workspace that it shows, and the default one last of all.
    const auto place = [&, shown = registry.shown_workspace()](const std::string& name) {
        // With "a" as default, "b" shown and "c" besides, the order is b, c, a. A default
        // workspace that is itself shown comes first, because that test stands first.
        return name == shown ? 0 : name == registry.default_workspace() ? 2 : 1;
    };
    auto ordered = names;
    std::ranges::stable_sort(ordered, {}, place);
    Json choices = Json::array();
    for (const auto& name : ordered) choices.push_back({{"workspace", name}, {"called", registry.called(name)}});
    // `workspaces` keeps the registry's order; only `choices` is sorted, and the stable sort keeps
    // that order among equals.
    return Json{{"workspaces", names}, {"choices", std::move(choices)}};
}

Answer workspace_provision(ServerCall& call) {
    // The owner is trimmed and lowercased, so " Ann " and "ann" name the same person.
    return call.state.registry.provision(call.path[0], lower(trim(call.body.text("owner"))));
}

Answer local_space_create(ServerCall& call) {
    return call.state.registry.create_local_workspace(trim(call.body.text("slug")));
}

Answer local_space_shown(ServerCall& call) {
    const auto slug = call.body.maybe_text("workspace");
    if (!slug) throw Error("`workspace` is the text that names the one that shows");
    auto& registry = call.state.registry;
    // Resolved before it is saved, so a name that the registry refuses leaves the shown workspace
    // as it was.
    const auto name = registry.local_workspace(*slug);
    registry.save_shown_workspace(name);
    return Json{{"space", name}};
}

Answer workspace_backup(AdministratorCall& call) {
    // Gives the file's name without its directory.
    return Json{{"backup", make_backup(call.store, "manual").filename().string()}};
}

std::string transfer_key_check(ServerCall& call) {
    transfer_key(call);
    // The empty text says that the body belongs to no particular person.
    return "";
}

Answer admin_space_import(AdministratorCall& call) {
    // `file` is null unless the route takes `Body::file`.
    const TransferFile file{call.file->path(), transfer_key(call)};
    Json answer = import_transfer_with_connectors(call.server.providers.connectors, call.store, file,
                                                  call.query("overwrite") == "1");
    // Asked after the import, so the answer tells whether newcomers may read the workspace as it
    // now stands.
    answer["newcomers_read"] = contains(call.state.rights_of_newcomers(call.store), "read");
    call.server.indexers.nudge(call.store);
    return answer;
}

}  // namespace tavro::api
