/*
 * Puts the scripts of packs and of the workspace's own transforms on a connection as SQL
 * functions. script_functions hands the store two installers, one for view functions and one for
 * masks. Each reads the grants when it runs and binds the outcome into the functions, so a new
 * decision reaches only connections that are set up afterwards. A script that may not run still
 * gets its function: a mask then gives NULL, a view function raises an error.
 */
#include "transforms/script_functions.h"

#include <fmt/format.h>

#include "policy/masks.h"
#include "store/sql_functions.h"
#include "transforms/packs.h"
#include "transforms/transforms.h"

namespace tavro {

namespace {

// Stored pseudonyms are derived from the first text: never change it.
constexpr std::string_view kStoredPseudonyms = "pseudonym/v1", kShownPseudonyms = "policy-pseudonym/v1";

constexpr int kAnyArguments = -1;

void run_script(const ColumnScript& script, db::Call& call) {
    const auto text = text_argument(call, 0);
    // The script never sees NULL; it stays NULL without a call.
    if (!text) return call.result(nullptr);
    // One call may run for a script's whole time limit, so the statement's limit is checked before each.
    call.check_progress();
    std::vector<std::int64_t> arguments;
    // Argument 0 is the value, so the integers start at 1: f(value, 2, 4) passes [2, 4] to the
    // script.
    for (int i = 1; i < call.count(); ++i) arguments.push_back(call.integer(i));
    call.result(apply_transform(script, *text, arguments));
}

// `refuse` answers in place of a script that may not run.
void define_function(db::Connection& db, const std::string& name, std::optional<ColumnScript> script,
                     std::function<void(db::Call&)> refuse) {
    // The function owns its script and refusal, since it outlives this call. SQLite may compute a
    // deterministic function once for constant arguments, so a script has to give equal results
    // for equal input.
    db.define(name, kAnyArguments, db::Purity::deterministic,
              [script = std::move(script), refuse = std::move(refuse)](db::Call& call) {
                  script ? run_script(*script, call) : refuse(call);
              });
}

void show_nothing(db::Call& call) { call.result(nullptr); }

std::optional<ColumnScript> granted_script(const Store& store, const EnabledPacks& enabled, const BuiltinPack& pack,
                                           const PackTransform& transform, std::string_view hook) {
    // Grants are made per pack and hook, so the transform itself must offer the hook too. Nothing
    // returned means that define_function installs the refusal.
    if (!transform.offers(hook) || !grants(enabled, pack.id, hook)) return std::nullopt;
    return pack_script(store, transform, hook);
}

void register_mask_functions(Store& store, db::Connection& db) {
    for (const auto& transform : load_all_transforms(db)) {
        define_function(db, mask_function_name(transform_mask(transform.name)),
                        transform.is_served() ? std::optional<ColumnScript>(transform.code) : std::nullopt,
                        show_nothing);
    }
    // Transforms without the `policy` hook get a mask function as well; granted_script gives
    // nothing for them, so it answers NULL.
    const auto enabled = enabled_packs(db);
    for (const auto& pack : builtin_packs())
        for (const auto& transform : pack.transforms)
            define_function(db, mask_function_name(pack_transform_name(pack, transform)),
                            granted_script(store, enabled, pack, transform, "policy"), show_nothing);
}

// A NULL would count as no value, and a figure made of it would be wrong without a word.
void register_view_function(Store& store, db::Connection& db, const EnabledPacks& enabled, const BuiltinPack& pack,
                            const PackTransform& transform) {
    const auto name = view_function_name(pack, transform);
    const auto refusal = fmt::format(
        "{}() needs the `view` hook of the extension '{}': a person grants it in the console", name, pack.id);
    define_function(db, name, granted_script(store, enabled, pack, transform, "view"),
                    [refusal](db::Call&) { throw Error(refusal); });
}

void register_pack_view_functions(Store& store, db::Connection& db) {
    const auto enabled = enabled_packs(db);
    for (const auto& pack : builtin_packs())
        for (const auto& transform : pack.transforms)
            if (transform.offers("view")) register_view_function(store, db, enabled, pack, transform);
}

ScriptMasks masks_of_packs() {
    ScriptMasks masks;
    for (const auto& pack : builtin_packs())
        for (const auto& transform : pack.transforms)
            if (transform.offers("policy"))
                masks.packs.push_back(
                    {pack_transform_name(pack, transform), transform.arguments, transform.uses_secret});
    masks.install = register_mask_functions;
    return masks;
}

}  // namespace

StoreHooks script_functions() {
    return {.install_functions = register_pack_view_functions,
            .script_masks = std::make_shared<const ScriptMasks>(masks_of_packs())};
}

ColumnScript pack_script(const Store& store, const PackTransform& transform, std::string_view hook) {
    std::optional<Digest> secret;
    // Only `policy` has its own text. `view` and `fetch` share the other one, so a query can
    // compute the same pseudonym that a stream has stored.
    if (transform.uses_secret) secret = store.derive(hook == "policy" ? kShownPseudonyms : kStoredPseudonyms);
    return ColumnScript(std::string(transform.code), secret);
}

}  // namespace tavro
