#include "govern/first_checks.h"

#include <spdlog/spdlog.h>

#include <algorithm>

#include "base/cancel.h"
#include "govern/policy_check.h"

namespace tavro {

namespace {

constexpr auto kPauseAfterFailure = std::chrono::seconds(10);
constexpr auto kShortTrial = std::chrono::milliseconds(250);

bool owes_checks(Store& store) {
    return store_reader(store)->count("SELECT EXISTS(SELECT 1 FROM _tavro_policy_versions WHERE checking=1)") != 0;
}

// The digests of the tables that the version shows; none when its rules no longer parse.
TableDigests digests_of(const PolicyVersion& version, const ScriptMasks& scripts, const Schema& schema) {
    const auto [spec, errors] = parse_policy_spec(version.principal.kind, version.spec_json(), scripts);
    if (!errors.empty()) return {};
    return table_digests(spec, compile_row_scopes(spec, version.principal.name, schema.tables), schema);
}

// A table that has changed while it was tried is not proved as it is.
void keep_passed(Store& store, const PolicyVersion& version, const std::string& table, const std::string& digest) {
    with_writer(store, "system", [&](db::Connection& db) {
        const auto digests = digests_of(version, script_masks(store), read_schema(db));
        const auto now = digests.find(table);
        if (now != digests.end() && now->second == digest) patch_passed(db, version, {{table, digest}});
    });
}

// Tries the next policy that owes a check, after the one of this name. Gives its name; absent when there is none.
std::optional<std::string> check_next_policy(Store& store, const std::string& last, std::chrono::milliseconds time,
                                             const std::stop_token& stop) {
    const auto judged = policies_in_force(store);
    const auto next = std::ranges::find_if(judged.policies, [&](const ActivePolicy& policy) {
        return policy.in_first_check && policy.version.policy > last;
    });
    if (next == judged.policies.end()) return std::nullopt;
    PolicyCheck check(store, *next, judged.schema);
    check.compare_rules();
    const auto keep = [&](const auto& table, const auto& digest) { keep_passed(store, next->version, table, digest); };
    check.try_changed_tables({.time = time, .stop = stop, .keep = keep});
    // What the stop has ended proves nothing.
    const bool has_ended = check.finished() || time == db::kQueryTime;
    if (has_ended && !stop.stop_requested()) record_checks(store, judged, {check});
    return next->version.policy;
}

// Most tables are proved at once. So each gets a short trial first, and nobody waits for the slow tables of others.
void check_all_policies(Store& store, const std::stop_token& stop) {
    for (std::optional<std::string> last = ""; last && !stop.stop_requested();)
        last = check_next_policy(store, *last, kShortTrial, stop);
    // A change of the tables makes the same policy come again.
    while (!stop.stop_requested() && check_next_policy(store, "", db::kQueryTime, stop)) continue;
}

void check_policies(Store& store, const std::stop_token& stop) {
    while (!stop.stop_requested()) {
        try {
            return check_all_policies(store, stop);
        } catch (const std::exception& error) {
            spdlog::error("the policies of '{}' are not checked yet: {}", store.workspace(), error.what());
            if (!sleep_for(stop, kPauseAfterFailure)) return;
        }
    }
}

}  // namespace

// Until a policy is proved for a table, find_table and EffectivePolicy::shows_table refuse that table. A way to the
// data that asks neither of them, nor reads through the policy's views, would be open too early. Short trials of all
// tables come first, and a table that changes after its trial is closed again.
// (FirstChecksOfAnUpgrade.AreToldOnEveryRoadToWhomTheyConcern)
void owe_first_checks(db::Connection& db, const ScriptMasks& scripts) {
    const auto [policies, schema] = policies_in_force(db);
    for (const auto& policy : policies) {
        const auto& version = policy.version;
        const auto digests = digests_of(version, scripts, schema);
        const auto changed = changed_tables(digests, policy.passed);
        if (changed.empty()) continue;
        auto still_passed = digests;
        for (const auto& table : changed) still_passed.erase(table);
        db.run("UPDATE _tavro_policy_versions SET checking=1, passed=? WHERE name=? AND version=?", Json(still_passed),
               version.policy, version.number);
    }
}

void FirstChecks::begin(Store& store) {
    const std::lock_guard lock(mutex_);
    if (threads_.contains(store.workspace())) return;
    auto thread = owes_checks(store) ? Thread([this, &store] { check_policies(store, stop_); }) : Thread();
    threads_.emplace(store.workspace(), std::move(thread));
}

}  // namespace tavro
