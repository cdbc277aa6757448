/*
 * Works out what changes for a person when their teams change. `of` turns each list of teams into
 * a Shown, which holds the policy and the visible tables of a reader in those teams, then compares
 * the two table by table, rows and columns apart. Both the Shown and the finished comparisons are
 * kept in maps, so that people with the same restrictions share the work. The second map is keyed
 * by the addresses of entries in the first, so entries of the first must stay in place.
 */
#include "govern/sight_changes.h"

#include <spdlog/spdlog.h>

#include <algorithm>
#include <ranges>
#include <set>

#include "base/text.h"
#include "guard/row_count.h"

namespace tavro {

namespace {

// So many tables are told of by name.
constexpr std::size_t kMostCounted = 8;

using Conditions = std::set<std::string>;

// Of the rows of a table. Whoever meets one of them sees the row.
Conditions row_conditions(const EffectivePolicy& policy, const std::string& table) {
    // As a set, two teams with the same condition count once and the order of the teams does not
    // matter.
    Conditions conditions;
    for (const auto& rule : policy.team_rules(table)) conditions.insert(rule.filter);
    return conditions;
}

// How the members of some teams see a column.
struct ColumnSight {
    std::string_view shown = {};                          // as teams.h tells
    std::set<std::pair<std::string, std::string>> rules;  // by the rows' condition, unless all are shown in full
    bool operator==(const ColumnSight&) const = default;
};

// A null column is one that is hidden, and gives the empty sight with "" as its text.
ColumnSight column_sight(const EffectivePolicy& policy, const std::string& table, const VisibleColumn* column) {
    if (!column) return {};
    // The rules are left out here, so two different rule sets that both show the column in full
    // compare as equal.
    if (column->unmasked) return {.shown = "full"};
    ColumnSight sight{.shown = column->mask ? "masked" : "some"};
    for (const auto& team : policy.team_rules(table))
        if (const auto* rule = team.column(column->name)) sight.rules.emplace(team.filter, describe_column_rule(*rule));
    return sight;
}

// The try covers the whole body: a count that fails becomes null, and the rest of the comparison
// is still told.
Json row_count(const Caller& member, const std::string& table) try {
    return count_rows(member, table).told();
} catch (const Error& error) {
    // Whoever is in a team whose policy does not work any more can still leave it.
    spdlog::warn("the rows of '{}' are not counted for a team: {}", table, error.what());
    return nullptr;
}

}  // namespace

SightChanges::SightChanges(Store& store, bool counts_rows) : store_(store), counts_rows_(counts_rows) {}

const SightChanges::Shown& SightChanges::shown_to(const Person& person, const Teams& teams) {
    Person reader = person;
    // The person's own rights are replaced, so that the comparison is made for a plain reader
    // whatever else they may do.
    reader.rights = {"read"};
    const Caller member(store_, std::move(reader), {.teams = teams});
    const auto key = member.restrictions();
    // The entry keeps the first person who had these restrictions as its member, and later people
    // with the same key reuse it.
    if (const auto known = known_.find(key); known != known_.end()) return known->second;
    auto policy = member.policy();
    // Without a policy the tables are filled in from the database, because table_change looks up
    // the column names there.
    if (!policy.applies()) policy.tables = user_tables(*store_reader(store_));
    // What a policy shows once its check is done is told meanwhile too.
    for (auto& team : policy.teams) team.first_check.reset();
    auto tables = build_policy_views(member.person, policy, "_x_").visible;
    // A std::map does not move its entries when others are added, so the reference stays good for
    // the caller and as a key in changes_.
    return known_.try_emplace(key, Shown{member, std::move(policy), std::move(tables)}).first->second;
}

Json SightChanges::rows_change(const std::string& table, const Shown& before, const Shown& after, bool is_counted) {
    const bool had_every = before.tables.at(table).every_row, has_every = after.tables.at(table).every_row;
    const auto had = row_conditions(before.policy, table), has = row_conditions(after.policy, table);
    if ((had_every && has_every) || had == has) return nullptr;
    // With conditions {a} before and {a, b} after, `grow` is true, since all the former ones
    // remain. From {a} to {b} it is false, as it is when every row was seen and no longer is.
    return {{"grow", has_every || (!had_every && std::ranges::includes(has, had))},
            {"every", had_every || has_every},
            {"before", is_counted ? row_count(before.member, table) : Json()},
            {"after", is_counted ? row_count(after.member, table) : Json()}};
}

Json SightChanges::table_change(const std::string& table, const Shown& before, const Shown& after, bool is_counted) {
    const auto &had = before.tables.at(table), &has = after.tables.at(table);
    std::map<std::pair<std::string_view, std::string_view>, Json> changed;
    for (const auto& name : after.policy.tables.at(table)) {
        const auto old_sight = column_sight(before.policy, table, had.find(name));
        const auto new_sight = column_sight(after.policy, table, has.find(name));
        // Columns whose name starts with an underscore are left out of what is told.
        if (!name.starts_with('_') && old_sight != new_sight)
            changed[{old_sight.shown, new_sight.shown}].push_back(name);
    }
    auto rows = rows_change(table, before, after, is_counted);
    if (rows.is_null() && changed.empty()) return nullptr;
    Json columns = Json::array();
    // Columns with the same pair of sights share one entry: two that go from "masked" to "full"
    // are told as one change with two names.
    for (auto& [shown, names] : changed)
        columns.push_back({{"names", std::move(names)}, {"before", shown.first}, {"after", shown.second}});
    return {{"table", table}, {"rows", std::move(rows)}, {"columns", std::move(columns)}};
}

Json SightChanges::between(const Shown& before, const Shown& after) {
    // The same entry on both sides means the same restrictions, so there is nothing to compare.
    if (&before == &after) return nullptr;
    const auto tables_of = [&](const Shown& shown, const VisibleTables& others) {
        Json list = Json::array();
        for (const auto& [table, columns] : shown.tables)
            if (!others.contains(table)) list.push_back(table);
        return list;
    };
    Json changes = Json::array();
    for (const auto& [table, columns] : after.tables) {
        if (!before.tables.contains(table)) continue;
        // Only tables with a change use up the limit, since `changes` grows by those alone; a
        // ninth changed table is still told, without numbers.
        const bool is_counted = counts_rows_ && changes.size() < kMostCounted;
        if (auto change = table_change(table, before, after, is_counted); !change.is_null())
            changes.push_back(std::move(change));
    }
    const bool becomes_free = !after.policy.applies();
    Json opens = tables_of(after, before.tables), closes = tables_of(before, after.tables);
    if (!becomes_free && opens.empty() && closes.empty() && changes.empty()) return nullptr;
    return {{"opens", std::move(opens)},
            {"closes", std::move(closes)},
            {"changes", std::move(changes)},
            {"sees", becomes_free ? Json() : tables_of(after, {})}};
}

Json SightChanges::of(const Person& person, const Teams& teams_before, const Teams& teams_after) {
    const auto &before = shown_to(person, teams_before), &after = shown_to(person, teams_after);
    // try_emplace puts in a null first and tells whether the pair is new, so each pair is compared
    // once, even when the answer is null.
    const auto [change, is_new] = changes_.try_emplace({&before, &after});
    if (is_new) change->second = between(before, after);
    return change->second;
}

}  // namespace tavro
