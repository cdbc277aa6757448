#include "govern/explanation.h"

#include <fmt/format.h>

#include "base/text.h"
#include "govern/compilation.h"
#include "govern/teams.h"
#include "policy/effective.h"
#include "policy/views.h"

namespace tavro {

namespace {

// A person by their address, else whoever is in the team. With an agent client alone, whoever comes through it.
Caller explained_caller(Store& store, std::string_view who, const std::string& client) {
    Person subject = sample_member();
    subject.client = lower(client);
    if (who.find('@') == who.npos) {
        // With neither a person nor a client, the empty name still goes to require_team; only a
        // client makes it acceptable.
        if (!who.empty() || client.empty()) require_team(*store_reader(store), std::string(who));
        return {store, subject, {.teams = std::vector{std::string(who)}}};
    }
    subject.email = lower(who);
    // Of the stored person only the hidden entries are taken over; what is not set here stays as
    // in the sample member.
    subject.hidden = stored_person(store, subject.email).hidden;
    return {store, subject};
}

// A binding through another table reads like "customer matched to visits.client, key
// visits.region".
std::string binding_words(const ScopeBinding& binding) {
    if (!binding.via) return "column " + binding.column;
    const auto& via = *binding.via;
    return fmt::format("{0} matched to {1}.{2}, key {1}.{3}", binding.column, via.table, via.match, via.key);
}

std::string rows_in_words(const PolicySpec& spec, const TableRule& rule) {
    std::vector<std::string> parts;
    if (rule.scope && rule.binding)
        parts.push_back(fmt::format("rows whose {} is in the scope '{}' ({})", binding_words(*rule.binding),
                                    *rule.scope, spec.scopes.at(*rule.scope)));
    if (rule.rows) parts.push_back("and " + *rule.rows);
    return parts.empty() ? "all rows" : join(parts, " ");
}

// Each team's rule is a sentence of its own and nothing is merged: a table that two teams mention
// gets two sentences.
Json row_rules(const EffectivePolicy& policy, const std::string& table) {
    Json rules = Json::array();
    for (const auto& team : policy.teams)
        if (const auto* rule = team.spec.find(table))
            rules.push_back(fmt::format("{} (policy {}@{}): {}", team.principal, team.name, team.version,
                                        rows_in_words(team.spec, *rule)));
    if (policy.teams.empty()) rules.push_back("all rows (no team policy applies)");
    return rules;
}

// A column missing from the visible table is "hidden", one without a mask is "allow", and any
// other gets the text of its mask.
Json column_access(const VisibleTable& visible, const std::vector<std::string>& columns) {
    Json access = Json::array();
    for (const auto& name : columns) {
        const auto* column = visible.find(name);
        access.push_back({{"column", name}, {"access", column ? column->mask.value_or("allow") : "hidden"}});
    }
    return access;
}

Json table_entry(const EffectivePolicy& policy, const VisibleTables& visible, const std::string& table,
                 const std::vector<std::string>& columns) {
    const auto shown = visible.find(table);
    // A table in its first check is also among the visible ones, so this must be asked before the
    // branch that lists columns.
    if (shown != visible.end() && !shown->second.being_checked.empty())
        return {{"table", table}, {"visible", false}, {"why", shown->second.being_checked}};
    if (shown != visible.end())
        return {
            {"table", table}, {"columns", column_access(shown->second, columns)}, {"rows", row_rules(policy, table)}};
    return {{"table", table},
            {"visible", false},
            {"why", policy.teams.empty() ? "hidden by the client policy or the person's rights"
                                         : "no active team policy mentions it, or it is broken or hidden"}};
}

void add_problems(Json& broken, const AppliedPolicy& policy) {
    if (policy.broken)
        broken.push_back({{"policy", policy.name},
                          {"table", nullptr},
                          {"why", "the whole policy is broken (`policy_list` says why)"}});
    for (const auto& [table, problem] : policy.scopes.problems)
        broken.push_back({{"policy", policy.name}, {"table", table}, {"why", problem}});
}

}  // namespace

Json policy_explain(const Caller& caller, std::string_view who, const std::string& client) {
    require_right(caller.person, "govern");
    const auto subject = explained_caller(caller.store, trim(who), client);
    auto policy = subject.policy();
    // The loop below takes its tables from the policy. Where none applies, the user tables are
    // filled in, so that an ungoverned person is explained as well.
    if (!policy.applies()) policy.tables = user_tables(*store_reader(caller.store));
    const auto visible = build_policy_views(subject.person, policy, "_x_").visible;

    Json tables = Json::array(), broken = Json::array();
    for (const auto& [table, columns] : policy.tables) tables.push_back(table_entry(policy, visible, table, columns));
    for (const auto& team : policy.teams) add_problems(broken, team);
    if (policy.client) add_problems(broken, *policy.client);
    // `governed` tells of team policies only, so it is false where just a client policy applies.
    // That policy's label is taken from the end of `labels`, which must therefore hold it last.
    return {{"subject", trim(who)},
            {"client", client},
            {"governed", !policy.teams.empty()},
            {"client_policy", policy.client ? Json(policy.labels.back()) : Json(nullptr)},
            {"policies", policy.labels},
            {"tables", std::move(tables)},
            {"broken", std::move(broken)}};
}

}  // namespace tavro
