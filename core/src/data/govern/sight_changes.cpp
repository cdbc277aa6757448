#include "govern/sight_changes.h"

#include <spdlog/spdlog.h>

#include <algorithm>
#include <ranges>
#include <set>

#include "base/text.h"
#include "policy/predicate.h"

namespace tavro {

namespace {

using Conditions = std::set<std::string>;

// Of the rows of a table. Whoever meets one of them sees the row.
Conditions row_conditions(const EffectivePolicy& policy, const std::string& table) {
    Conditions conditions;
    for (const auto& rule : policy.team_rules(table)) conditions.insert(rule.filter);
    return conditions;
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
    auto tables = build_policy_views(member.person, policy, "_x_").visible;
    return known_.try_emplace(key, Shown{member, std::move(policy), std::move(tables)}).first->second;
}

Json SightChanges::row_count(const std::string& table, Shown& shown) {
    const auto [count, is_new] = shown.counts.try_emplace(table);
    if (!is_new) return count->second;
    try {
        count->second = count_rows(shown.member, table, {.time = time_.of_next()}).told();
    } catch (const Error& error) {
        // Whoever is in a team whose policy does not work any more can still leave it.
        spdlog::warn("the rows of '{}' are not counted for a team: {}", table, error.what());
    }
    return count->second;
}

Json SightChanges::rows_change(const std::string& table, Shown& before, Shown& after) {
    const bool had_every = before.tables.at(table).every_row, has_every = after.tables.at(table).every_row;
    const auto had = row_conditions(before.policy, table), has = row_conditions(after.policy, table);
    if ((had_every && has_every) || had == has) return nullptr;
    const auto is_own = [](const auto& condition) { return asks_who_reads(condition); };
    const bool counts = !of_several_ || (std::ranges::none_of(had, is_own) && std::ranges::none_of(has, is_own));
    return {{"grow", has_every || (!had_every && std::ranges::includes(has, had))},
            {"every", had_every || has_every},
            {"before", counts ? row_count(table, before) : Json()},
            {"after", counts ? row_count(table, after) : Json()}};
}

Json SightChanges::table_change(const std::string& table, Shown& before, Shown& after) {
    const auto &had = before.tables.at(table), &has = after.tables.at(table);
    if (!had.being_checked.empty() || !has.being_checked.empty()) return nullptr;
    const auto is_told = [&](const VisibleColumn& column) {
        return !column.name.starts_with('_') && asking_.sight().sees(table, column.name);
    };
    Json opens = Json::array(), closes = Json::array(), masks = Json::array(), unmasks = Json::array();
    for (const auto& column : has.columns | std::views::filter(is_told)) {
        const auto* earlier = had.find(column.name);
        if (!earlier) {
            opens.push_back(column.name);
        } else if (earlier->mask != column.mask) {
            (column.mask ? masks : unmasks).push_back(column.name);
        }
    }
    for (const auto& column : had.columns | std::views::filter(is_told))
        if (!has.find(column.name)) closes.push_back(column.name);
    auto rows = rows_change(table, before, after);
    if (rows.is_null() && opens.empty() && closes.empty() && masks.empty() && unmasks.empty()) return nullptr;
    return {{"table", table},
            {"rows", std::move(rows)},
            {"opens", std::move(opens)},
            {"closes", std::move(closes)},
            {"masks", std::move(masks)},
            {"unmasks", std::move(unmasks)}};
}

Json SightChanges::of(const Person& person, const Teams& teams_before, const Teams& teams_after) {
    auto &before = shown_to(person, teams_before), &after = shown_to(person, teams_after);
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
        if (auto change = table_change(table, before, after); !change.is_null()) changes.push_back(std::move(change));
    }
    const bool becomes_free = !after.policy.applies();
    Json opens = tables_of(after, before.tables), closes = tables_of(before, after.tables);
    if (!becomes_free && opens.empty() && closes.empty() && changes.empty()) return nullptr;
    return {{"opens", std::move(opens)},
            {"closes", std::move(closes)},
            {"changes", std::move(changes)},
            {"sees", becomes_free ? Json() : tables_of(after, {})}};
}

}  // namespace tavro
