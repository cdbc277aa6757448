/*
 * Compares the policies in force with the present tables and stores the outcome as a state, a
 * reason, digests and review tasks. policies_in_force gives the policies and the schema of one
 * moment. A PolicyCheck then runs compare_rules for one policy and, if wanted, try_changed_tables,
 * which needs the digests that compare_rules computes. Both keep their results in the object,
 * apart from what the caller's `keep` does with a proved table. record_checks reads the policies
 * and the schema again and stores the results only if they are still the ones judged.
 */
#include "govern/policy_check.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <algorithm>

#include "govern/compilation.h"
#include "govern/leak_probes.h"

namespace tavro {

namespace {

// The join leaves out a policy without an active version, since NULL equals no version number.
std::vector<ActivePolicy> active_policies(db::Connection& db) {
    std::vector<ActivePolicy> policies;
    for (auto& row :
         db.query("SELECT p.name, p.active_version, p.broken, v.checking, v.snapshot, v.passed FROM _tavro_policies p "
                  "JOIN _tavro_policy_versions v ON v.name=p.name AND v.version=p.active_version "
                  "WHERE p.retired=0 ORDER BY p.name"))
        policies.push_back({.version = load_version(db, row.text(0), row.integer(1)),
                            .state = PolicyState(row.integer(2)),
                            .in_first_check = row.integer(3) != 0,
                            .snapshot = parse_json(row.view(4)).value_or(nullptr),
                            .passed = parse_json(row.view(5)).value_or(nullptr)});
    return policies;
}

// The tasks of the policies in `unsettled` stay until their own check has ended.
void record_findings(db::Connection& db, Findings findings, const std::set<std::string>& unsettled) {
    // An open task that is found again is erased from the findings, so that those left over are
    // the new ones. A second task with the same key finds nothing to erase and is settled, unless
    // its policy is unsettled.
    std::vector<std::int64_t> settled;
    for (auto& row : db.query("SELECT id, coalesce(policy,''), coalesce(subject,''), reason FROM _tavro_tasks "
                              "WHERE resolved_at IS NULL AND kind='policy_review'"))
        if (findings.erase({row.text(1), row.text(2), row.text(3)}) == 0 && !unsettled.contains(row.text(1)))
            settled.push_back(row.integer(0));
    for (const auto& [finding, newcomer] : findings)
        db.run(
            "INSERT INTO _tavro_tasks(kind,policy,subject,reason,appeared,column_name) "
            "VALUES('policy_review',?,?,?,?,?)",
            finding.policy, finding.table, finding.reason, newcomer ? Json(newcomer->kind()) : Json(),
            newcomer && !newcomer->column.empty() ? Json(newcomer->column) : Json());
    for (const auto id : settled)
        db.run("UPDATE _tavro_tasks SET resolved_by='engine', resolved_at=datetime('now') WHERE id=?", id);
}

}  // namespace

PoliciesInForce policies_in_force(db::Connection& db) {
    auto policies = active_policies(db);
    auto schema = policies.empty() ? Schema() : read_schema(db);
    return {std::move(policies), std::move(schema)};
}

// One transaction spans both reads, so that the policies and the schema belong to the same moment.
PoliciesInForce policies_in_force(Store& store) {
    auto db = store_reader(store);
    const db::Transaction snapshot(*db);
    return policies_in_force(*db);
}

// json_patch merges by key and drops a key whose new value is null: {"a":"1"} patched with
// {"a":null,"b":"2"} becomes {"b":"2"}.
void patch_passed(db::Connection& db, const PolicyVersion& version, const Json& tables) {
    db.run("UPDATE _tavro_policy_versions SET passed=json_patch(coalesce(passed,'{}'), ?) WHERE name=? AND version=?",
           tables, version.policy, version.number);
}

PolicyCheck::PolicyCheck(Store& store, const ActivePolicy& policy, const Schema& schema)
    : store_(store),
      policy_(policy),
      schema_(schema),
      parsed_(parse_policy_spec(policy.version.principal.kind, policy.version.spec_json(), script_masks(store))) {}

void PolicyCheck::compare_rules() {
    if (!parsed_.errors.empty()) {
        // Without a spec there are no scopes or digests to compute, so the policy is closed before
        // any table is looked at.
        set_problem(PolicyState::closed, "the stored spec no longer parses");
        return;
    }
    scopes_ = compile_row_scopes(parsed_.spec, policy_.version.principal.name, schema_.tables);
    check_scopes();
    for (const auto& [table, columns] : schema_.tables) check_new_columns(table, columns);
    digests_ = table_digests(parsed_.spec, scopes_, schema_);
}

void PolicyCheck::try_changed_tables(const Trial& trial) {
    const auto changed = changed_tables(digests_, policy_.passed);
    // Set before the early return: when no table has changed, the result of compare_rules is
    // already the whole judgement.
    tried_ = finished_ = true;
    if (changed.empty()) return;
    try {
        check_views();
        for (const auto& table : changed) {
            if (state_ == PolicyState::closed || trial.stop.stop_requested()) return;
            if (!try_table(table, trial.time)) {
                // A leak settles the policy, whatever is left untried. An interrupted read leaves
                // the check unfinished, but the loop goes on, so that other tables can still be
                // proved and kept.
                finished_ = state_ == PolicyState::closed;
            } else if (trial.keep) {
                trial.keep(table, digests_.at(table));
            }
        }
    } catch (const std::exception& error) {
        spdlog::warn("the policy '{}' cannot be tried: {}", policy_.version.label(), error.what());
        finished_ = false;
    }
}

void PolicyCheck::record(db::Connection& db) const {
    const auto& version = policy_.version;
    if (!tried_) {
        // Its first check goes on, and tries again what it had proved before the table changed.
        Json stale = Json::object();
        for (const auto& table : changed_tables(digests_, policy_.passed)) stale[table] = nullptr;
        return patch_passed(db, version, stale);
    }
    if (policy_.in_first_check)
        db.run("UPDATE _tavro_policy_versions SET checking=0 WHERE name=? AND version=?", version.policy,
               version.number);
    // After a trial that did not finish the stored state stays as it is: a closed policy stays closed.
    if (!finished_) return;
    db.run("UPDATE _tavro_policies SET broken=?, broken_reason=? WHERE name=? AND active_version=?",
           static_cast<std::int64_t>(state_), problem_, version.policy, version.number);
    // Only the probes of all its tables open a closed policy again.
    const Json passed = state_ == PolicyState::closed ? Json() : Json(digests_);
    if (passed != policy_.passed)
        db.run("UPDATE _tavro_policy_versions SET passed=? WHERE name=? AND version=?", passed, version.policy,
               version.number);
}

// The map keeps the first of equal findings. Two new columns of one table stay apart because the
// reason names the column.
void PolicyCheck::find(const std::string& table, std::string reason, std::optional<Newcomer> newcomer) {
    findings_.insert({{policy(), table, std::move(reason)}, std::move(newcomer)});
}

void PolicyCheck::find(const Newcomer& newcomer) {
    const auto subject = fmt::format("the {} '{}'", newcomer.kind(), newcomer.name());
    const auto& version = policy_.version;
    find(newcomer.table, newcomer_reason(newcomer.kind(), subject, version.policy, version.number, version.principal),
         newcomer);
}

// The latest state wins while the reasons add up, so the milder problems have to come first:
// check_scopes, which only hides tables, runs before check_views and the probes, which close the
// policy.
void PolicyCheck::set_problem(PolicyState state, std::string problem) {
    state_ = state;
    problem_ = problem_ ? fmt::format("{}; {}", *problem_, problem) : std::move(problem);
}

void PolicyCheck::find_problem(PolicyState state, const std::string& table, std::string_view problem) {
    const auto* who = is_team() ? "the team" : "the client";
    const auto effect = state == PolicyState::closed
                            ? fmt::format("is closed: {} sees nothing", who)
                            : fmt::format("is broken for this table and {} cannot see it", who);
    find(table, fmt::format("{}: the policy '{}' {} until the tables fit again or a new version is approved", problem,
                            policy(), effect));
    set_problem(state, fmt::format("{}: {}", table, problem));
}

void PolicyCheck::check_scopes() {
    for (const auto& [table, problem] : scopes_.problems) find_problem(PolicyState::hides_tables, table, problem);
}

// A column that was added after the approval is hidden from a team, but open to a client unless the policy says
// otherwise.
void PolicyCheck::check_new_columns(const std::string& table, const std::vector<std::string>& columns) {
    const auto& spec = parsed_.spec;
    const auto* rule = spec.find(table);
    const auto& approved = member(policy_.snapshot, table);
    if (!rule) {
        // A table that the snapshot lists was there at the approval, which covered its missing
        // rule too. Where a client's policy hides unlisted tables, a new one stays hidden and
        // needs no task.
        if (!approved.is_array() && (is_team() || spec.shows_table(table))) find({table});
        return;
    }
    for (const auto& column : columns) {
        // With `id` in the rule, `id` and `total` in the snapshot, and a table that now has `note`
        // as well, only `note` is new: the approval already covered a rule without `total`.
        const bool is_new =
            !rule->columns.contains(column) && std::ranges::find(approved, Json(column)) == approved.end();
        if (is_new && (is_team() || spec.shows_column(table, column))) find({table, column});
    }
}

// A rule may fit the tables that it is about and no longer those that it reads.
void PolicyCheck::check_views() {
    const CompiledPolicy compiled{.spec = parsed_.spec, .scopes = scopes_, .errors = {}};
    // One such error closes the whole policy, not just its table, and try_changed_tables then
    // probes nothing.
    for (const auto& [path, problem] : view_errors(store_, policy_.version.principal, compiled, schema_.tables))
        find_problem(PolicyState::closed, table_at(path), problem);
}

bool PolicyCheck::try_table(const std::string& table, std::chrono::milliseconds time) {
    switch (leak_verdict(store_, policy_.version, parsed_.spec, {table}, time)) {
        case LeakVerdict::sound:
            return true;
        case LeakVerdict::leaks:
            set_problem(PolicyState::closed, "leak probe failed after a schema change");
            return false;
        // With the usual time or more, the table of an open policy counts as done. With less time,
        // or for a closed policy, it has yet to be tried.
        case LeakVerdict::beyond_limits:
            // It would take as long at every start. An open table stays open, and a leak is not disproved.
            return time >= db::kQueryTime && policy_.state != PolicyState::closed;
        case LeakVerdict::interrupted:
            return false;
    }
    return false;
}

void record_checks(Store& store, const PoliciesInForce& judged, const std::vector<PolicyCheck>& checks) {
    Findings findings;
    std::set<std::string> unsettled;
    // Starts with every judged policy and takes out those whose check has finished, so that an
    // unfinished or unchecked one keeps its tasks. A policy no longer in force is not in the set,
    // and its open tasks are settled.
    for (const auto& policy : judged.policies) unsettled.insert(policy.version.policy);
    for (const auto& check : checks) {
        findings.insert(check.findings().begin(), check.findings().end());
        if (check.finished()) unsettled.erase(check.policy());
    }
    with_writer(store, "system", [&](db::Connection& db) {
        // Read again inside the writer's call. Policies are compared by label and in order, so a
        // longer or shorter list counts as changed, but a new state or digest of the same version
        // does not.
        const auto now = policies_in_force(db);
        if (now.schema != judged.schema ||
            !std::ranges::equal(now.policies, judged.policies, &ActivePolicy::is_version_of))
            return;
        for (const auto& check : checks) check.record(db);
        record_findings(db, std::move(findings), unsettled);
    });
}

}  // namespace tavro
