/*
 * Keeps in `_tavro_packs` which built-in packs are on and for which hooks, and lists the packs
 * with that state. pack_set checks the caller and the hooks, writes the row, retires the pooled
 * readers and then records the audit entry. Both listings read the state through enabled_packs,
 * which turns a failed read into no grants, while read_enabled_packs lets the error through.
 */
#include "transforms/packs.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <algorithm>
#include <set>

#include "base/text.h"
#include "transforms/builtin_packs.h"

namespace tavro {

namespace {

Json transform_entry(const BuiltinPack& pack, const PackTransform& transform, const std::vector<std::string>& granted) {
    Json hooks = Json::array(), usable = Json::array();
    for (const auto hook : transform.hooks) {
        hooks.push_back(hook);
        // Only what is both offered and granted is usable: with `policy` and `view` offered and
        // `view` and `fetch` granted, that is `view`.
        if (std::ranges::find(granted, hook) != granted.end()) usable.push_back(hook);
    }
    Json entry = {{"mask", pack_transform_name(pack, transform)},
                  {"hooks", std::move(hooks)},
                  {"args", transform.arguments},
                  {"uses_secret", transform.uses_secret},
                  {"reveals", transform.reveals},
                  {"usable_now", std::move(usable)}};
    if (transform.offers("view")) entry["sql_function"] = view_function_name(pack, transform);
    return entry;
}

enum class Code { shown, left_out };

Json pack_entry(const BuiltinPack& pack, const EnabledPacks& enabled, Code code) {
    const auto found = enabled.find(pack.id);
    // A pack that is off, or whose approval no longer holds, is absent from the map and so has no
    // granted hooks.
    const auto granted = found == enabled.end() ? std::vector<std::string>() : found->second;
    Json transforms = Json::array();
    for (const auto& transform : pack.transforms) {
        transforms.push_back(transform_entry(pack, transform, granted));
        if (code == Code::shown) transforms.back()["code"] = transform.code;
    }
    return {{"id", pack.id},
            {"name", pack.name},
            {"purpose", pack.purpose},
            {"version", pack.version},
            {"state", found == enabled.end() ? "off" : "on"},
            {"granted_hooks", granted},
            {"transforms", std::move(transforms)}};
}

Json pack_entries(Store& store, Code code) {
    // Read once, so that all entries describe the same state.
    const auto enabled = enabled_packs(*store_reader(store));
    Json entries = Json::array();
    for (const auto& pack : builtin_packs()) entries.push_back(pack_entry(pack, enabled, code));
    return entries;
}

void check_hooks(const BuiltinPack& pack, std::span<const std::string> hooks) {
    std::set<std::string> offered;
    // A hook counts as offered once a single transform of the pack has it. A grant can therefore
    // name a hook that other transforms of the pack lack, and whoever runs one must ask its own
    // offers() as well.
    for (const auto& transform : pack.transforms) offered.insert(transform.hooks.begin(), transform.hooks.end());
    if (hooks.empty()) {
        throw Error(fmt::format("choose at least one hook among {} (policy, fetch, view, table)",
                                join({offered.begin(), offered.end()}, ", ")));
    }
    for (const auto& hook : hooks)
        if (!offered.contains(hook)) throw Error(fmt::format("extension '{}' offers no '{}' hook", pack.id, hook));
}

void switch_pack(db::Connection& db, const BuiltinPack& pack, bool enabled, const std::string& hooks,
                 const std::string& by) {
    if (enabled) {
        // A later decision overwrites the hooks instead of adding to them: granting `fetch` after
        // `policy` leaves `fetch` alone. The pack's current version is stored with them, because
        // read_enabled_packs compares it.
        db.run(
            "INSERT INTO _tavro_packs(id,state,hooks,version,enabled_by,enabled_at) VALUES(?,'on',?,?,?,datetime('now')) "
            "ON CONFLICT(id) DO UPDATE SET state='on', hooks=excluded.hooks, version=excluded.version, "
            "enabled_by=excluded.enabled_by, enabled_at=excluded.enabled_at",
            pack.id, hooks, pack.version, by);
    } else {
        // The hooks stay in the row but count for nothing, since only rows with state 'on' are
        // read. A pack that was never enabled has no row, and none is made.
        db.run("UPDATE _tavro_packs SET state='off', enabled_by=NULL WHERE id=?", pack.id);
    }
}

}  // namespace

EnabledPacks read_enabled_packs(db::Connection& db) {
    EnabledPacks enabled;
    for (auto& row : db.query("SELECT id, hooks, coalesce(version,'') FROM _tavro_packs WHERE state='on'")) {
        const auto* pack = find_builtin_pack(row.view(0));
        // A row for a pack that is gone, or that was approved in another version, is passed over
        // without an error. The pack then shows as off until a person enables it again, which
        // stores the new version.
        if (pack && pack->version == row.view(2)) enabled[row.text(0)] = stored_text_list(row.view(1));
    }
    return enabled;
}

EnabledPacks enabled_packs(db::Connection& db) {
    try {
        return read_enabled_packs(db);
    } catch (const db::Error& error) {
        // Every connection asks this first, so a failure here must not close the whole workspace.
        spdlog::error("all extensions count as off, because their state cannot be read: {}", error.what());
        return {};
    }
}

bool grants(const EnabledPacks& packs, std::string_view pack, std::string_view hook) {
    const auto found = packs.find(pack);
    return found != packs.end() && std::ranges::find(found->second, hook) != found->second.end();
}

Json packs_console_list(const Caller& caller) {
    require_right(caller.person, "read");
    return {{"extensions", pack_entries(caller.store, Code::shown)}};
}

Json extension_pack_list(const Caller& caller) {
    require_right(caller.person, "read");
    return {
        {"extensions", pack_entries(caller.store, Code::left_out)},
        {"next",
         "a PERSON enables an extension and chooses the hooks in the console; you cannot. Without the `policy` hook "
         "a policy that names one of its masks serves NULL for the column; without `fetch` a stream that uses it "
         "refuses to run."}};
}

Json pack_set(const Caller& caller, std::string_view id, bool enabled, std::span<const std::string> hooks) {
    require_manager(caller.person);
    require_full_sight(caller);
    const auto* pack = find_builtin_pack(id);
    if (!pack) throw Error(fmt::format("no extension '{}' (extension_pack_list shows them)", id));
    // Switching off needs no valid hooks: the table ignores them then, though the audit entry
    // still lists what was passed.
    if (enabled) check_hooks(*pack, hooks);
    const auto hooks_text = text_list_json(hooks);
    const auto& by = caller.person.email;
    // This has to precede retire_readers. In the other order, a reader opened between the two
    // steps would install its functions from the old row and outlive the decision.
    with_writer(caller.store, by, [&](db::Connection& db) { switch_pack(db, *pack, enabled, hooks_text, by); });
    // The functions of pooled readers were installed under the earlier decision.
    caller.store.retire_readers();
    record_audit(caller.store, by, "pack_set", "ok", fmt::format("{} enabled={} hooks={}", id, enabled, hooks_text));
    return packs_console_list(caller);
}

}  // namespace tavro
