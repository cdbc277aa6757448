#include "govern/recheck.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <algorithm>
#include <set>

#include "govern/compilation.h"
#include "govern/leak_probes.h"
#include "govern/newcomers.h"
#include "govern/probed_tables.h"
#include "govern/records.h"
#include "policy/effective.h"

namespace tavro {

namespace {

// One reason for a review task.
struct Finding {
    std::string policy, table, reason;
    auto operator<=>(const Finding&) const = default;
};
// Each with what has appeared, if that is the reason.
using Findings = std::map<Finding, std::optional<Newcomer>>;

struct ActivePolicy {
    PolicyVersion version;
    Json snapshot;  // of the tables it was approved against; null when damaged
    Json passed;    // the digests of the tables that need no new probe; null for none

    bool is_version_of(const ActivePolicy& other) const { return version.label() == other.version.label(); }
};

std::vector<ActivePolicy> active_policies(db::Connection& db) {
    std::vector<ActivePolicy> policies;
    for (auto& row : db.query("SELECT p.name, p.active_version, v.snapshot, v.passed FROM _tavro_policies p "
                              "JOIN _tavro_policy_versions v ON v.name=p.name AND v.version=p.active_version "
                              "WHERE p.retired=0 ORDER BY p.name"))
        policies.push_back({.version = load_version(db, row.text(0), row.integer(1)),
                            .snapshot = parse_json(row.view(2)).value_or(nullptr),
                            .passed = parse_json(row.view(3)).value_or(nullptr)});
    return policies;
}

// Checks one active policy against the current tables.
class PolicyCheck {
  public:
    PolicyCheck(Store& store, const ActivePolicy& policy, const Schema& schema)
        : store_(store),
          version_(policy.version),
          snapshot_(policy.snapshot),
          passed_(policy.passed),
          schema_(schema),
          parsed_(parse_policy_spec(version_.principal.kind, version_.spec_json(), script_masks(store))) {}

    void run() {
        if (!parsed_.errors.empty()) {
            set_problem(PolicyState::closed, "the stored spec no longer parses");
            return;
        }
        const auto scopes = compile_row_scopes(parsed_.spec, version_.principal.name, schema_.tables);
        check_rules(scopes);
        for (const auto& [table, columns] : schema_.tables) check_new_columns(table, columns);
        digests_ = table_digests(parsed_.spec, scopes, schema_);
        const auto changed = changed_tables();
        if (changed.empty()) return;
        try {
            check_views(scopes);
            if (state_ != PolicyState::closed) run_probes(changed);
        } catch (const std::exception& error) {
            spdlog::warn("the policy '{}' cannot be tried: {}", version_.label(), error.what());
            finished_ = false;
        }
    }

    const Findings& findings() const { return findings_; }

    void record(db::Connection& db) const {
        // After a trial that did not finish the stored state stays as it is: a closed policy stays closed.
        if (!finished_) return;
        db.run("UPDATE _tavro_policies SET broken=?, broken_reason=? WHERE name=? AND active_version=?",
               static_cast<std::int64_t>(state_), problem_, version_.policy, version_.number);
        // Only the probes of all its tables open a closed policy again.
        const Json passed = state_ == PolicyState::closed ? Json() : Json(digests_);
        if (passed != passed_)
            db.run("UPDATE _tavro_policy_versions SET passed=? WHERE name=? AND version=?", passed, version_.policy,
                   version_.number);
    }

  private:
    bool is_team() const { return version_.principal.kind == PolicyKind::team; }

    void find(const std::string& table, std::string reason, std::optional<Newcomer> newcomer = {}) {
        findings_.insert({{version_.policy, table, std::move(reason)}, std::move(newcomer)});
    }
    void find(const Newcomer& newcomer) {
        const auto subject = fmt::format("the {} '{}'", newcomer.kind(), newcomer.name());
        find(newcomer.table,
             newcomer_reason(newcomer.kind(), subject, version_.policy, version_.number, version_.principal), newcomer);
    }

    void set_problem(PolicyState state, std::string problem) {
        state_ = state;
        problem_ = std::move(problem);
    }

    std::set<std::string> changed_tables() const {
        std::set<std::string> changed;
        for (const auto& [table, digest] : digests_)
            if (member(passed_, table) != digest) changed.insert(table);
        return changed;
    }

    void check_rules(const RowScopes& scopes) {
        for (const auto& [table, problem] : scopes.problems) {
            find(
                table,
                fmt::format(
                    "{}: the policy '{}' is broken for this table and {} cannot see it until a new version is approved",
                    problem, version_.policy, is_team() ? "the team" : "the client"));
            set_problem(PolicyState::hides_tables, fmt::format("{}: {}", table, problem));
        }
    }

    // A rule may fit the tables that it is about and no longer those that it reads.
    void check_views(const RowScopes& scopes) {
        const CompiledPolicy compiled{.spec = parsed_.spec, .scopes = scopes, .errors = {}};
        for (const auto& [path, problem] : view_errors(store_, version_.principal, compiled, schema_.tables)) {
            const auto table = table_at(path);
            find(table,
                 fmt::format("{}: the policy '{}' is closed: {} sees nothing until the tables fit again or a new "
                             "version is approved",
                             problem, version_.policy, is_team() ? "the team" : "the client"));
            set_problem(PolicyState::closed, fmt::format("{}: {}", table, problem));
        }
    }

    // A column that was added after the approval is hidden from a team, but open to a client unless the policy says
    // otherwise.
    void check_new_columns(const std::string& table, const std::vector<std::string>& columns) {
        const auto& spec = parsed_.spec;
        const auto* rule = spec.find(table);
        const auto& approved = member(snapshot_, table);
        if (!rule) {
            if (!approved.is_array() && (is_team() || spec.shows_table(table))) find({table});
            return;
        }
        for (const auto& column : columns) {
            const bool is_new =
                !rule->columns.contains(column) && std::ranges::find(approved, Json(column)) == approved.end();
            if (is_new && (is_team() || spec.shows_column(table, column))) find({table, column});
        }
    }

    void run_probes(const std::set<std::string>& tables) {
        const auto verdict = leak_verdict(store_, version_, parsed_.spec, tables);
        if (verdict == LeakVerdict::unknown) throw Error("a read did not finish");
        if (verdict == LeakVerdict::leaks) set_problem(PolicyState::closed, "leak probe failed after a schema change");
    }

    Store& store_;
    const PolicyVersion& version_;
    const Json& snapshot_;
    const Json& passed_;
    const Schema& schema_;
    const ParsedSpec parsed_;
    TableDigests digests_;
    Findings findings_;
    PolicyState state_ = PolicyState::sound;
    std::optional<std::string> problem_;
    bool finished_ = true;
};

void record_findings(db::Connection& db, Findings findings) {
    std::vector<std::int64_t> settled;
    std::vector<std::pair<std::int64_t, Newcomer>> unnamed;  // by an earlier build, which knew their reasons only
    for (auto& row : db.query("SELECT id, coalesce(policy,''), coalesce(subject,''), reason, appeared IS NULL "
                              "FROM _tavro_tasks WHERE resolved_at IS NULL AND kind='policy_review'")) {
        const auto found = findings.extract({row.text(1), row.text(2), row.text(3)});
        if (!found) {
            settled.push_back(row.integer(0));
        } else if (found.mapped() && row.integer(4) == 1) {
            unnamed.emplace_back(row.integer(0), *found.mapped());
        }
    }
    for (const auto& [id, newcomer] : unnamed)
        db.run("UPDATE _tavro_tasks SET appeared=?, column_name=nullif(?,'') WHERE id=?", newcomer.kind(),
               newcomer.column, id);
    for (const auto& [finding, newcomer] : findings)
        db.run(
            "INSERT INTO _tavro_tasks(kind,policy,subject,reason,appeared,column_name) "
            "VALUES('policy_review',?,?,?,?,?)",
            finding.policy, finding.table, finding.reason, newcomer ? Json(newcomer->kind()) : Json(),
            newcomer && !newcomer->column.empty() ? Json(newcomer->column) : Json());
    for (const auto id : settled)
        db.run("UPDATE _tavro_tasks SET resolved_by='engine', resolved_at=datetime('now') WHERE id=?", id);
}

// Reading hundreds of tables takes milliseconds, which a workspace without a policy is spared.
Schema schema_to_check(db::Connection& db) {
    const auto active = db.count("SELECT count(*) FROM _tavro_policies WHERE retired=0 AND active_version IS NOT NULL");
    return active > 0 ? read_schema(db) : Schema();
}

void recheck(Store& store) {
    std::vector<ActivePolicy> policies;
    Schema schema;
    {
        auto db = store_reader(store);
        const db::Transaction snapshot(*db);
        policies = active_policies(*db);
        schema = schema_to_check(*db);
    }
    std::vector<PolicyCheck> checks;
    for (const auto& policy : policies) checks.emplace_back(store, policy, schema).run();

    Findings findings;
    for (const auto& check : checks) findings.insert(check.findings().begin(), check.findings().end());
    with_writer(store, "system", [&](db::Connection& db) {
        // When the tables or the policies in force changed meanwhile, that change runs its own check, whose result this
        // older one must not replace.
        if (schema_to_check(db) != schema ||
            !std::ranges::equal(active_policies(db), policies, &ActivePolicy::is_version_of))
            return;
        for (const auto& check : checks) check.record(db);
        record_findings(db, std::move(findings));
    });
}

}  // namespace

void recheck_active_policies(Store& store) noexcept {
    try {
        recheck(store);
    } catch (const std::exception& error) {
        spdlog::error("access policies are not checked again: {}", error.what());
    }
}

}  // namespace tavro
