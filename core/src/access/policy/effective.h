#pragma once

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "db/connection.h"
#include "policy/spec.h"
#include "store/people.h"

// Which policies bind a caller, with their row conditions as SQL. Everything that shows rows to an agent asks this
// first.
namespace tavro {

// What a leak probe or an explanation puts in place of the person's own policies.
struct PolicyPreview {
    std::string policy;  // this one is read in the given version, active or not; empty for none
    std::int64_t version = -1;
    std::optional<std::vector<std::string>> teams;
    std::optional<std::string> client;
};

// The people's own tables, with their columns in order.
using UserTables = std::map<std::string, std::vector<std::string>>;
UserTables user_tables(db::Connection& db);

// The row condition of every table of a specification, over the alias t; "1" admits every row. A table that no longer
// fits the workspace has a problem instead.
struct RowScopes {
    std::map<std::string, std::string> filters;
    std::map<std::string, std::string> problems;
};
RowScopes compile_row_scopes(const PolicySpec& spec, std::string_view team, const UserTables& tables);

// The values of `_tavro_policies.broken`.
enum class PolicyState : std::int64_t {
    sound = 0,
    hides_tables = 1,  // its rules no longer fit some tables, which it therefore hides
    closed = 2,
    doubted = 3,  // approved by an earlier release, and closed until its rules have been checked
};

// The check that a policy owes since its workspace opened. Until it has proved a table, nobody whom the policy binds
// reads that table.
struct FirstCheck {
    std::set<std::string> proved;
    std::string told;  // as policies_being_checked gives it
};
// "the policies are being checked: 12 of 39"; absent when none owes a check.
std::optional<std::string> policies_being_checked(db::Connection& db);

// A policy that binds a caller, as it is stored.
struct BindingPolicy {
    PolicyKind kind = PolicyKind::team;
    std::string name;
    std::string principal;  // the team, or the agent client
    std::int64_t version = 0;
    std::string spec;
    bool closed = false;                    // a check found that it no longer says what a person approved
    std::optional<FirstCheck> first_check;  // absent once it is done
};
// The policies that bind the person: those of their teams by name, then that of their agent client.
std::vector<BindingPolicy> binding_policies(db::Connection& db, const Person& person,
                                            const PolicyPreview& preview = {});
// "<name>@<version>"
std::vector<std::string> policy_labels(const std::vector<BindingPolicy>& policies);

struct AppliedPolicy {
    std::string name;
    std::string principal;
    std::int64_t version = 0;
    PolicySpec spec;
    RowScopes scopes;
    // Whether the policy is closed or no longer parses. A team policy then grants nothing, and a client policy
    // hides everything.
    bool broken = false;
    std::optional<FirstCheck> first_check;

    // Whether the policy shows the table, but has yet to be proved for it.
    bool owes_check_of(const std::string& table) const;
};

// What one team policy says of one table.
struct TeamRule {
    const TableRule& rule;
    const std::string& filter;

    // Null for a column that the rule does not show.
    const ColumnRule* column(const std::string& name) const;
};

// The tables that the rule reads to choose its rows, in lower case.
std::set<std::string> tables_read(const PolicySpec& spec, const TableRule& rule, std::string_view team);

// The policies that bind one caller, compiled against the tables as they were at that moment.
struct EffectivePolicy {
    std::vector<std::string> labels;   // as policy_labels gives them
    std::vector<AppliedPolicy> teams;  // by name
    std::optional<AppliedPolicy> client;
    UserTables tables;  // only when a policy applies

    bool applies() const { return !teams.empty() || client; }
    // The same policies as if the workspace had these tables too.
    EffectivePolicy assuming(const UserTables& more) const;

    // The rules that grant the table, in the order of the teams; they point into this value.
    std::vector<TeamRule> team_rules(const std::string& table) const;
    // Throws Unfinished for a table that the caller will see once the policies are checked.
    bool shows_table(const std::string& table) const;
    // What is said of such a table.
    std::optional<std::string> being_checked(const std::string& table) const;

  private:
    bool grants_table(const std::string& table) const;
};
EffectivePolicy effective_policy(Store& store, db::Connection& db, const std::vector<BindingPolicy>& policies);

// The tables that the team policies in force read to choose the rows of certain others, in lower case. Whoever changes
// one of them decides who sees which of those rows.
std::set<std::string> deciding_tables(Store& store, const std::function<bool(const std::string& table)>& is_asked);

}  // namespace tavro
