/*
 * Builds the JSON for the list of policies, for the overview and for the page of one version. Each
 * checks the caller's right before it opens a reader. The overview is built in full and then
 * stripped for a caller who does not see everything. The page of a version adds to the stored rows
 * its effect, a comparison with the active version and, while it is pending, the errors of a fresh
 * compilation.
 */
#include "govern/policy_pages.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <set>

#include "base/text.h"
#include "govern/compilation.h"
#include "govern/effect.h"
#include "govern/newcomers.h"
#include "govern/records.h"
#include "policy/review_tasks.h"

namespace tavro {

namespace {

using Lines = std::set<std::string>;

// As a set the lines lose their order and repetitions, so a line that only moved, or that occurs
// once more than before, makes no difference.
Lines lines_of(const Json& spec) {
    constexpr int kIndent = 2;
    const auto lines = split(json_text(spec, kIndent), '\n');
    return {lines.begin(), lines.end()};
}

Lines without(const Lines& lines, const Lines& others) {
    Lines rest;
    // set_difference needs sorted input, which std::set provides, and writes in the same order, so
    // the end is the right hint for each insertion.
    std::ranges::set_difference(lines, others, std::inserter(rest, rest.end()));
    return rest;
}

// If the active spec has the lines a and b and the shown one has b and c, then a is removed and c
// is added. text_changed compares the written text, which may differ while both lists are empty.
Json difference(const PolicyVersion& active, const PolicyVersion& shown) {
    const auto before = lines_of(active.spec_json());
    const auto after = lines_of(shown.spec_json());
    return {{"against_version", active.number},
            {"text_changed", active.text != shown.text},
            {"removed_lines", without(before, after)},
            {"added_lines", without(after, before)}};
}

Json stored_json(const std::optional<std::string>& text) { return parse_json(text.value_or("")).value_or(nullptr); }

// Why the approval of a version would be refused now; null when nothing speaks against it.
Json approval_problem(Store& store, const PolicyVersion& version) {
    std::vector<std::string> problems;
    // Compiles the spec anew instead of relying on the stored test report, and puts the table in
    // front of each error.
    for (const auto& [path, problem] : compile_policy(store, version.principal, version.spec_json()).errors)
        problems.push_back(fmt::format("{}: {}", table_at(path), problem));
    return problems.empty() ? Json() : Json(join(problems, "; "));
}

Json listed_policies(db::Connection& db) {
    // Status and test report are those of the latest version, while `broken` and its reason are
    // what the check of the active version stored.
    auto policies = db.objects(R"sql(
SELECT p.name, p.kind, p.principal, p.active_version, p.latest_version, p.retired, p.broken<>0 AS broken,
    p.broken_reason, p.pending_action AS awaiting_approval, v.status AS latest_status,
    v.test_report IS NOT NULL AS tested
FROM _tavro_policies p JOIN _tavro_policy_versions v ON v.name=p.name AND v.version=p.latest_version
ORDER BY p.name)sql");
    // SQLite returns these flags as 0 or 1; the page gets true or false.
    for (auto& policy : policies)
        for (const auto* flag : {"retired", "broken", "tested"}) policy[flag] = policy[flag] == 1;
    return policies;
}

Json waiting_requests(db::Connection& db) {
    return db.objects(
        "SELECT name AS policy, kind, principal, pending_action AS action, pending_version AS version, "
        "pending_at AS requested_at FROM _tavro_policies WHERE pending_action IS NOT NULL ORDER BY pending_at");
}

}  // namespace

Json policy_list(const Caller& caller) {
    require_right(caller.person, "govern");
    auto db = store_reader(caller.store);
    return {{"policies", listed_policies(*db)}, {"open_tasks", open_review_tasks(*db)}};
}

Json policy_overview(const Caller& caller) {
    require_right(caller.person, "read");
    auto db = store_reader(caller.store);
    Json overview = {
        {"pending", waiting_requests(*db)}, {"tasks", review_tasks_to_draw(*db)}, {"policies", listed_policies(*db)}};
    if (caller.sees_everything()) return overview;
    // Tasks and broken reasons name tables and columns, so a caller without full sight gets
    // neither.
    overview["tasks"] = Json::array();
    for (auto& policy : overview["policies"]) policy["broken_reason"] = nullptr;
    return overview;
}

Json policy_show(const Caller& caller, const std::string& policy, std::optional<std::int64_t> number) {
    require_full_sight(caller);
    auto db = store_reader(caller.store);
    const auto version = load_version(*db, policy, number);
    const auto active = db->find<std::int64_t>("SELECT active_version FROM _tavro_policies WHERE name=?", policy);
    const auto sql = db->find<std::string>("SELECT sql FROM _tavro_policy_versions WHERE name=? AND version=?", policy,
                                           version.number);
    // Also false when no version is active: the diff is then null and `changes` is left out.
    const bool differs = active && *active != version.number;
    Json page = {
        {"policy", policy},
        {"kind", kind_name(version.principal.kind)},
        {"principal", version.principal.name},
        {"version", version.number},
        {"status", version.status},
        {"active_version", active ? Json(*active) : Json(nullptr)},
        {"text", version.text},
        {"spec", version.spec_json()},
        {"generated_sql", stored_json(sql)},
        {"test_report", stored_json(version.test_report)},
        {"diff_with_active", differs ? difference(load_version(*db, policy, *active), version) : Json(nullptr)}};
    page["effect"] = policy_effect(caller.store, *db, version);
    if (differs)
        page["changes"] =
            effect_changes(policy_effect(caller.store, *db, load_version(*db, policy, *active)), page["effect"]);
    // The broken reason belongs to the active version, so `?2` lets it through for that one alone;
    // another version gets null.
    for (auto& row : db->query("SELECT pending_action, pending_version, iif(broken<>0 AND active_version=?2, "
                               "broken_reason, NULL) FROM _tavro_policies WHERE name=?1",
                               policy, version.number)) {
        page["awaiting"] = row.json(0);
        page["awaiting_version"] = row.json(1);
        page["broken_reason"] = row.json(2);
    }
    // Has to follow the loop, which sets the same key: for a pending version it tells why the
    // approval would be refused.
    if (version.status == "pending") page["broken_reason"] = approval_problem(caller.store, version);
    return page;
}

}  // namespace tavro
