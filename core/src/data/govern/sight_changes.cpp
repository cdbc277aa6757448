#include "govern/sight_changes.h"

#include <spdlog/spdlog.h>

#include <algorithm>
#include <ranges>
#include <set>

#include "base/text.h"
#include "guard/row_count.h"
#include "policy/predicate.h"

namespace tavro {

namespace {

// So many tables are told of by name.
constexpr std::size_t kMostCounted = 8;

using Conditions = std::set<std::string>;

// Of the rows of a table. Whoever meets one of them sees the row.
Conditions row_conditions(const EffectivePolicy& policy, const std::string& table) {
    Conditions conditions;
    for (const auto& rule : policy.team_rules(table)) conditions.insert(rule.filter);
    return conditions;
}

// How the members of some teams see a column.
struct ColumnSight {
    bool sees = false;
    bool whole = false;                                   // the stored value, in every row that they see
    Conditions in_full;                                   // of the rows that show the stored value
    std::set<std::pair<std::string, std::string>> masks;  // with the conditions of the rows that they show
    bool one_mask = false;                                // for every row
};

ColumnSight column_sight(const EffectivePolicy& policy, const std::string& table, const VisibleColumn* column) {
    if (!column) return {};
    const auto rules = policy.team_rules(table);
    ColumnSight sight{.sees = true, .whole = column->unmasked, .one_mask = true};
    if (rules.empty()) sight.in_full.insert("1");
    for (const auto& team : rules) {
        const auto* rule = team.column(column->name);
        const bool masks = rule && rule->treatment == ColumnRule::Treatment::mask;
        if (masks) {
            sight.masks.emplace(team.filter, describe_mask(rule->mask));
        } else if (rule) {
            sight.in_full.insert(team.filter);
        }
        sight.one_mask = sight.one_mask && masks && describe_mask(rule->mask) == column->mask;
    }
    std::erase_if(sight.masks, [&](const auto& mask) { return sight.in_full.contains(mask.first); });
    return sight;
}

// What team_preview says of a column; empty when its values are shown as before.
std::string_view column_change(const ColumnSight& before, const ColumnSight& after, bool more_rows) {
    const auto &had = before.in_full, &has = after.in_full;
    if (!after.sees) return before.sees ? "closes" : "";
    if (!before.sees) return after.whole ? "opens" : has.empty() ? "opens_masked" : "opens_in_some_rows";
    const bool gains = !std::ranges::includes(had, has), loses = !std::ranges::includes(has, had);
    if (after.whole) return gains && !before.whole ? "unmasks" : "";
    if (loses) return has.empty() ? "masks" : "unmasks_fewer_rows";
    if (gains) return had.empty() ? "unmasks_some_rows" : "unmasks_more_rows";
    if (more_rows && !has.empty()) return "masks_new_rows";
    return before.masks == after.masks || (before.one_mask && after.one_mask) ? "" : "masks_otherwise";
}

}  // namespace

SightChanges::SightChanges(const Caller& asking, bool of_several) : asking_(asking), of_several_(of_several) {}

SightChanges::Shown& SightChanges::shown_to(const Person& person, const Teams& teams) {
    Person reader = person;
    reader.rights = {"read"};
    const Caller member(asking_.store, std::move(reader), {.teams = teams});
    const auto key = json_text(Json{policy_labels(member.policies()), person.hidden});
    if (const auto known = known_.find(key); known != known_.end()) return known->second;
    auto policy = member.policy();
    if (!policy.applies()) policy.tables = user_tables(*store_reader(asking_.store));
    // What a policy shows once its check is done is told meanwhile too.
    for (auto& team : policy.teams) team.first_check.reset();
    auto tables = build_policy_views(member.person, policy, "_x_").visible;
    return known_.try_emplace(key, Shown{member, std::move(policy), std::move(tables)}).first->second;
}

Json SightChanges::row_count(const std::string& table, Shown& shown) {
    const auto [count, is_new] = shown.counts.try_emplace(table);
    if (!is_new || std::chrono::steady_clock::now() > counting_end_) return count->second;
    try {
        count->second = count_rows(shown.member, table).told();
    } catch (const Error& error) {
        // Whoever is in a team whose policy does not work any more can still leave it.
        spdlog::warn("the rows of '{}' are not counted for a team: {}", table, error.what());
    }
    return count->second;
}

Json SightChanges::rows_change(const std::string& table, Shown& before, Shown& after, bool is_counted) {
    const bool had_every = before.tables.at(table).every_row, has_every = after.tables.at(table).every_row;
    const auto had = row_conditions(before.policy, table), has = row_conditions(after.policy, table);
    if ((had_every && has_every) || had == has) return nullptr;
    const auto is_own = [](const auto& condition) { return asks_who_reads(condition); };
    const bool counts =
        is_counted && (!of_several_ || (std::ranges::none_of(had, is_own) && std::ranges::none_of(has, is_own)));
    return {{"grow", has_every || (!had_every && std::ranges::includes(has, had))},
            {"every", had_every || has_every},
            {"before", counts ? row_count(table, before) : Json()},
            {"after", counts ? row_count(table, after) : Json()}};
}

Json SightChanges::table_change(const std::string& table, Shown& before, Shown& after, bool is_counted) {
    const auto &had = before.tables.at(table), &has = after.tables.at(table);
    auto rows = rows_change(table, before, after, is_counted);
    const bool same_number = !rows.is_null() && rows["before"].is_number() && rows["before"] == rows["after"];
    const bool more_rows = !rows.is_null() && rows["grow"] == true && !same_number;
    Json columns = Json::object();
    for (const auto& name : after.policy.tables.at(table)) {
        if (name.starts_with('_') || !asking_.sight().sees(table, name)) continue;
        const auto change = column_change(column_sight(before.policy, table, had.find(name)),
                                          column_sight(after.policy, table, has.find(name)), more_rows);
        if (!change.empty()) columns[change].push_back(name);
    }
    if (rows.is_null() && columns.empty()) return nullptr;
    return {{"table", table}, {"rows", std::move(rows)}, {"columns", std::move(columns)}};
}

Json SightChanges::between(Shown& before, Shown& after) {
    if (&before == &after) return nullptr;
    const auto tables_of = [&](const Shown& shown, const VisibleTables& others) {
        Json list = Json::array();
        for (const auto& [table, columns] : shown.tables)
            if (!others.contains(table) && asking_.sight().sees(table)) list.push_back(table);
        return list;
    };
    Json changes = Json::array();
    for (const auto& [table, columns] : after.tables) {
        if (!before.tables.contains(table) || !asking_.sight().sees(table)) continue;
        const bool is_counted = changes.size() < kMostCounted;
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
    auto &before = shown_to(person, teams_before), &after = shown_to(person, teams_after);
    const auto [change, is_new] = changes_.try_emplace({&before, &after});
    if (is_new) change->second = between(before, after);
    return change->second;
}

}  // namespace tavro
