/*
 * Keeps transforms in `_tavro_transforms` and moves them between the states off, requested and on.
 * The SHA-256 of the code ties the steps together: a passed test is recorded in `dry_hash` and an
 * approval in `approved_hash`, and either counts only while it equals `hash`. Define saves code,
 * request_enable tries the stored code and records the result, and transform_set lets a person
 * switch it on or off. Define, drop and transform_set retire the store's readers once their write
 * is done.
 */
#include "transforms/transforms.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/text.h"
#include "policy/masks.h"
#include "transforms/builtin_packs.h"

namespace tavro {

namespace {

// The comparison goes through mask_function_name, so a name clashes with a built-in transform as
// soon as both lead to the same function name, even when the two mask names are spelled
// differently.
void check_name(const std::string& name) {
    if (name.size() < 2 || !is_snake_case(name, 30))
        throw Error(fmt::format("transform name '{}': 2 to 30 characters, a-z 0-9 _, starts with a letter", name));
    for (const auto& pack : builtin_packs())
        for (const auto& transform : pack.transforms)
            if (mask_function_name(transform_mask(name)) == mask_function_name(pack_transform_name(pack, transform)))
                throw Error(fmt::format("transform name '{}': a built-in extension has it", name));
}

struct Version {
    std::string code;
    std::string hash;
};

Version stored_version(db::Connection& db, const std::string& name) {
    for (auto& row : db.query("SELECT code, hash FROM _tavro_transforms WHERE name=?", name))
        return {row.text(0), row.text(1)};
    throw Error(fmt::format("no transform '{}'", name));
}

// True when the code is new or changed.
bool save(db::Connection& db, const TransformDraft& draft, const std::string& hash, const std::string& by) {
    // The binding goes by position: reordering the fields of TransformDraft, which are all
    // strings, would still compile and put values in the wrong columns.
    const auto& [name, title, purpose, code] = draft;
    const auto stored = db.find<std::string>("SELECT hash FROM _tavro_transforms WHERE name=?", name);
    if (!stored) {
        db.run("INSERT INTO _tavro_transforms(name,title,purpose,code,hash,state,created_by) VALUES(?,?,?,?,?,'off',?)",
               name, title, purpose, code, hash, by);
    } else if (*stored != hash) {
        // The test and the approval belonged to the old code. With `dry_hash` cleared, enable
        // finds no row to change until a new test is recorded.
        db.run(
            "UPDATE _tavro_transforms SET title=?, purpose=?, code=?, hash=?, state='off', dry_hash=NULL, "
            "dry_report=NULL, approved_hash=NULL, enabled_by=NULL, "
            "reason='the code changed: test it and ask a person again' WHERE name=?",
            title, purpose, code, hash, name);
    } else {
        // Same code: title and purpose change alone, and a transform that is on stays on.
        db.run("UPDATE _tavro_transforms SET title=?, purpose=? WHERE name=?", title, purpose, name);
    }
    // An empty optional differs from any hash, so a new transform counts as changed too.
    return stored != hash;
}

// Records the test and the request, unless the code has changed since it was tested.
void record_trial(db::Connection& db, const std::string& name, const std::string& hash, const Json& kept_report,
                  const std::string& by) {
    // The test ran before this write began, so `hash=?1` in the WHERE lets it through only if the
    // tested code is still the stored code. The CASE sees the row as it was before the update: a
    // transform that is on and approved for this hash stays on, and any other becomes requested.
    const auto changed = db.run(
        "UPDATE _tavro_transforms SET dry_hash=?1, dry_report=?2, requested_by=?3, requested_at=datetime('now'), "
        "reason=NULL, "
        "state=CASE WHEN state='on' AND approved_hash=hash THEN 'on' ELSE 'requested' END WHERE name=?4 AND hash=?1",
        hash, kept_report, by, name);
    if (changed == 0) throw Error(fmt::format("the code of '{}' changed during the test: test it again", name));
}

// Switches the transform on, provided that its present code is the code that passed the test.
void enable(db::Connection& db, const std::string& name, const std::string& by,
            const std::optional<std::string>& read_hash) {
    const auto version = stored_version(db, name);
    if (read_hash && *read_hash != version.hash)
        throw Error(fmt::format("the code of '{}' changed since it was shown: read it again", name));
    const auto changed = db.run(
        "UPDATE _tavro_transforms SET state='on', approved_hash=hash, enabled_by=?, enabled_at=datetime('now'), "
        "reason=NULL WHERE name=? AND hash=? AND dry_hash=?",
        by, name, version.hash, version.hash);
    // The row was found above with this hash, so a count of zero points to `dry_hash`: it is NULL
    // or belongs to other code.
    if (changed == 0) {
        throw Error(fmt::format(
            "no clean test of this version of '{}': an agent runs `extension_transform_request_enable` first (any change "
            "of the code needs a new one)",
            name));
    }
}

// `dry_hash` stays, so the same code can be switched on again without a new test.
void disable(db::Connection& db, const std::string& name) {
    const auto changed = db.run(
        "UPDATE _tavro_transforms SET state='off', approved_hash=NULL, enabled_by=NULL, reason='paused by a person' "
        "WHERE name=?",
        name);
    if (changed == 0) throw Error(fmt::format("no transform '{}'", name));
}

// Looks through each stored version of the policies that are not retired, whether active or not,
// for a `mask` key at any depth of the spec. A spec that is not valid JSON is replaced by `{}`,
// because json_tree would raise an error on it. The first match throws, so the message names one
// policy even if several use the mask.
void check_unused(db::Connection& db, const std::string& name) {
    const auto mask = transform_mask(name);
    for (auto& row : db.query("SELECT v.name, v.version FROM _tavro_policy_versions v "
                              "JOIN _tavro_policies p ON p.name=v.name WHERE p.retired=0 AND EXISTS (SELECT 1 FROM "
                              "json_tree(iif(json_valid(v.spec), v.spec, '{}')) WHERE key='mask' AND atom=?) "
                              "ORDER BY v.name, v.version",
                              mask))
        throw Error(fmt::format("the policy '{}' uses '{}' in its version {}: retire it first", row.view(0), mask,
                                row.integer(1)));
}

// `columns` goes into the SQL as it is, so it must be fixed text from this code and not come from
// a request. The names of the result columns become the JSON keys and also steer the conversion:
// an alias ending in `_this_version` becomes a boolean, and one called `test` is parsed as a
// report.
Json list_transforms(const Caller& caller, std::string_view columns) {
    Json transforms = Json::array();
    auto db = store_reader(caller.store);
    for (auto& row :
         db->query(fmt::format("SELECT name, 'x_'||name AS mask, {} FROM _tavro_transforms ORDER BY name", columns))) {
        Json entry;
        for (int column = 0; column < row.columns(); ++column) {
            const auto name = row.name(column);
            auto& value = entry[name] = row.json(column);
            // SQL knows neither booleans nor JSON.
            if (name.ends_with("_this_version")) value = row.integer(column) != 0;
            // Text that does not parse is handed on as JSON null.
            if (name == "test")
                value = readable_report(*db, caller.sight(), parse_json(row.view(column)).value_or(nullptr));
        }
        transforms.push_back(std::move(entry));
    }
    return transforms;
}

}  // namespace

// For example, `city_only` gives `x_city_only`. list_transforms builds the same name in SQL, so
// the two must change together.
std::string transform_mask(std::string_view name) { return fmt::format("x_{}", name); }

std::vector<Transform> load_all_transforms(db::Connection& db) {
    std::vector<Transform> transforms;
    for (auto& row : db.query("SELECT name, code, hash, state, approved_hash FROM _tavro_transforms ORDER BY name"))
        transforms.push_back({row.text(0), row.text(1), row.text(2), row.text(3), row.maybe_text(4)});
    return transforms;
}

Json extension_transform_define(const Caller& caller, const TransformDraft& draft) {
    require_right(caller.person, "govern");
    check_name(draft.name);
    if (is_blank(draft.code)) throw Error("the code is missing: function transform(value) { return ...; }");
    // The hash covers the code exactly as given, so even an added space makes it new code that
    // needs a new test.
    const auto hash = hex(sha256(draft.code));
    const auto [changed, state] = with_writer(caller.store, caller.person.email, [&](db::Connection& db) {
        const bool changed = save(db, draft, hash, caller.person.email);
        const auto state = db.find<std::string>("SELECT state FROM _tavro_transforms WHERE name=?", draft.name);
        return std::pair(changed, state.value());
    });
    caller.store.retire_readers();
    record_audit(caller.store, caller.person.email, "extension_transform_define", "ok", draft.name);
    return {
        {"name", draft.name},
        {"mask", transform_mask(draft.name)},
        {"hash", hash},
        {"state", state},
        {"code_changed", changed},
        {"next",
         changed ? "test it with extension_transform_test, then ask a PERSON with extension_transform_request_enable; "
                   "until the person enables it a policy that uses it serves null for the column"
                 : "the code is the same: its test and approval stay as they were"}};
}

Json extension_transform_test(const Caller& caller, const std::string& name, const std::optional<std::string>& code,
                              const TrialRequest& request, const std::stop_token& stop, MemoryShares* memory) {
    require_right(caller.person, "read");
    if (!code && name.empty()) throw Error("give the `name` of a stored transform, or its `code`");
    // Whoever reads through the transform's mask could let it answer guesses.
    if (!code) require_right(caller.person, "govern");
    return try_transform(caller, code ? *code : stored_version(*store_reader(caller.store), name).code, request, stop,
                         memory);
}

Json extension_transform_request_enable(const Caller& caller, const std::string& name, const TrialRequest& request,
                                        const std::stop_token& stop, MemoryShares* memory) {
    require_right(caller.person, "govern");
    // The hash is taken before the trial, and record_trial compares it with the stored one
    // afterwards.
    const auto version = stored_version(*store_reader(caller.store), name);
    auto report = try_transform(caller, version.code, request, stop, memory);
    const bool passed = report["passed"].get<bool>();
    if (passed) {
        // A failed test writes nothing, so an earlier test and approval survive it. The caller
        // gets the full report, while the stored copy goes through report_to_keep. is_served gives
        // the same answer before and after this write, since only a transform that was not served
        // moves to requested.
        with_writer(caller.store, caller.person.email, [&](db::Connection& db) {
            record_trial(db, name, version.hash, report_to_keep(db, report, request), caller.person.email);
        });
        record_audit(caller.store, caller.person.email, "extension_transform_request_enable", "ok", name);
    }
    const bool enabled =
        store_reader(caller.store)
            ->count("SELECT count(*) FROM _tavro_transforms WHERE name=? AND state='on' AND approved_hash=hash", name);
    return {
        {"requested", passed},
        {"enabled", enabled},
        {"test", std::move(report)},
        {"next", !passed   ? "nothing was requested: the test must pass first"
                 : enabled ? "a person has enabled this version already"
                           : "a PERSON reads the code in the console and enables it; you cannot. Until then a policy "
                             "that uses it serves null for the column."}};
}

Json extension_transform_list(const Caller& caller) {
    require_right(caller.person, "govern");
    Json masks = Json::array();
    for (const auto& mask : builtin_masks())
        masks.push_back({{"name", mask.name}, {"args", mask.arguments}, {"reveals", mask.reveals}});
    // `IS` gives 0 where `=` would give NULL, so a transform without a test or an approval shows
    // false.
    return {{"transforms", list_transforms(caller,
                                           "title, purpose, state, requested_by, requested_at, enabled_by, "
                                           "enabled_at, reason, dry_hash IS hash AS tested_this_version, "
                                           "approved_hash IS hash AS approved_this_version")},
            {"builtin_masks", std::move(masks)}};
}

Json extension_transform_drop(const Caller& caller, const std::string& name) {
    require_right(caller.person, "govern");
    with_writer(caller.store, caller.person.email, [&](db::Connection& db) {
        // The check comes before the delete, so a policy that names the mask stops the drop with
        // the row still there.
        check_unused(db, name);
        if (db.run("DELETE FROM _tavro_transforms WHERE name=?", name) == 0)
            throw Error(fmt::format("no transform '{}'", name));
    });
    caller.store.retire_readers();
    record_audit(caller.store, caller.person.email, "extension_transform_drop", "ok", name);
    return {{"dropped", name}};
}

Json transforms_console_list(const Caller& caller) {
    require_governing_sight(caller);
    return {{"transforms",
             list_transforms(caller,
                             "title, purpose, code, hash, state, dry_hash IS hash AS tested_this_version, "
                             "dry_report AS test, requested_by, requested_at, enabled_by, enabled_at, reason")}};
}

Json transform_set(const Caller& caller, const std::string& name, bool enabled,
                   const std::optional<std::string>& read_hash) {
    require_manager(caller.person);
    require_full_sight(caller);
    const auto& by = caller.person.email;
    // `read_hash` matters only when enabling. Both branches throw when no row changed, and the
    // audit entry below is then not written.
    with_writer(caller.store, by,
                [&](db::Connection& db) { enabled ? enable(db, name, by, read_hash) : disable(db, name); });
    caller.store.retire_readers();
    record_audit(caller.store, by, "transform_set", "ok", fmt::format("{} enabled={}", name, enabled));
    return transforms_console_list(caller);
}

}  // namespace tavro
