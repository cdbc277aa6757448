#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <vector>

#include "db/limits.h"
#include "govern/newcomers.h"
#include "govern/probed_tables.h"
#include "govern/records.h"
#include "policy/effective.h"
#include "store/store.h"

// Holds active policies against the tables as they are. A check has a quick part, which reads no rows of people's
// tables, and a trial of the tables that changed since they were last tried.
namespace tavro {

struct ActivePolicy {
    PolicyVersion version;
    PolicyState state = PolicyState::sound;
    bool in_first_check = false;
    Json snapshot;  // of the tables it was approved against; null when damaged
    Json passed;    // the digests of the tables that need no new trial; null for none

    bool is_version_of(const ActivePolicy& other) const { return version.label() == other.version.label(); }
};

// What the checks of one moment judge.
struct PoliciesInForce {
    std::vector<ActivePolicy> policies;
    Schema schema;  // empty without a policy, because reading hundreds of tables takes milliseconds
};
PoliciesInForce policies_in_force(db::Connection& db);
PoliciesInForce policies_in_force(Store& store);

// Adds tables to those that the version has been proved for, each with its digest, or takes them away with null.
void patch_passed(db::Connection& db, const PolicyVersion& version, const Json& tables);

// One reason for a review task.
struct Finding {
    std::string policy, table, reason;
    auto operator<=>(const Finding&) const = default;
};
// Each with what has appeared, if that is the reason.
using Findings = std::map<Finding, std::optional<Newcomer>>;

// Checks one policy. It keeps references to the policy and the schema.
class PolicyCheck {
  public:
    PolicyCheck(Store& store, const ActivePolicy& policy, const Schema& schema);

    void compare_rules();
    struct Trial {
        // For each read of a table. What takes longer than a shorter time than the usual one has yet to be tried.
        std::chrono::milliseconds time = db::kQueryTime;
        std::stop_token stop = {};
        // Is told of each table as soon as it needs no new trial, with its digest.
        std::function<void(const std::string& table, const std::string& digest)> keep = nullptr;
    };
    void try_changed_tables(const Trial& trial);

    const std::string& policy() const { return policy_.version.policy; }
    const Findings& findings() const { return findings_; }
    // Whether it judged the whole policy, so that there are no findings but these.
    bool finished() const { return finished_; }
    void record(db::Connection& db) const;

  private:
    bool is_team() const { return policy_.version.principal.kind == PolicyKind::team; }
    void find(const std::string& table, std::string reason, std::optional<Newcomer> newcomer = {});
    void find(const Newcomer& newcomer);
    void set_problem(PolicyState state, std::string problem);
    // Both: the table does not fit the policy any more.
    void find_problem(PolicyState state, const std::string& table, std::string_view problem);
    void check_scopes();
    void check_new_columns(const std::string& table, const std::vector<std::string>& columns);
    void check_views();
    // Whether the table needs no new trial.
    bool try_table(const std::string& table, std::chrono::milliseconds time);

    Store& store_;
    const ActivePolicy& policy_;
    const Schema& schema_;
    const ParsedSpec parsed_;
    RowScopes scopes_;
    TableDigests digests_;
    Findings findings_;
    PolicyState state_ = PolicyState::sound;
    std::optional<std::string> problem_;
    bool tried_ = false;
    bool finished_ = false;
};

// Stores what the checks found. When the tables or the policies in force changed meanwhile, it stores nothing: that
// change runs its own check, whose result this older one must not replace.
void record_checks(Store& store, const PoliciesInForce& judged, const std::vector<PolicyCheck>& checks);

}  // namespace tavro
