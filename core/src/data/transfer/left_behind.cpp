/*
 * Finds what was restricted in the transfer file and who can read the tables once they are in the
 * workspace. The first half reads policies, team members and hidden entries from the attached file
 * "src" and gives the tables and views that at least one of them narrows. The second half never
 * looks at the file: it builds a caller for each person of the workspace and sorts the tables by
 * who reads them whole or in part. The halves share no state, so each can run without the other,
 * but the first needs the file attached.
 */
#include "transfer/left_behind.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <set>

#include "base/error.h"
#include "base/json_view.h"
#include "base/text.h"
#include "defs/visible_definitions.h"
#include "policy/caller.h"
#include "policy/spec.h"
#include "transfer/copying.h"

namespace tavro {

namespace {

// The policies that bind the same person: a column is whole for them where one of their teams sees all of it.
using BoundTogether = std::vector<std::shared_ptr<const PolicySpec>>;

// A column is whole only if it is unmasked and no rows are held back, so a row filter or a scope
// on the table spoils each of its columns. A table without a rule counts as whole only because
// `shows_column` has already agreed.
bool shows_whole(const PolicySpec& policy, const std::string& table, const std::string& column) {
    if (!policy.shows_column(table, column)) return false;
    const auto* rule = policy.find(table);
    if (!rule) return true;
    const auto listed = rule->columns.find(column);
    const bool masked = listed != rule->columns.end() && listed->second.treatment == ColumnRule::Treatment::mask;
    return !masked && !rule->rows && !rule->scope;
}

// The columns that begin with "_" are the system's, and repeat what others hold.
bool is_shown_whole(const BoundTogether& policies, const std::string& table, const Names& columns) {
    // Each column may be covered by another policy: where one team masks only the phone and a
    // second masks only the e-mail, a member of both sees the table whole. With no policies in the
    // group, one ordinary column is enough for false.
    return std::ranges::all_of(columns, [&](const std::string& column) {
        return column.starts_with('_') ||
               std::ranges::any_of(policies, [&](const auto& policy) { return shows_whole(*policy, table, column); });
    });
}

// The policies of the file that are in force and bind somebody, without repetitions.
std::vector<BoundTogether> policies_in_force(db::Connection& db, const ScriptMasks& scripts) {
    // Each entry is one group to be judged on its own: a client's policy stands alone, while the
    // policies of teams are gathered for each set of teams that some member has.
    std::vector<BoundTogether> bound;
    for (const auto* table : {"_tavro_policies", "_tavro_policy_versions", "_tavro_team_members"})
        if (!file_has_table(db, table)) return bound;
    std::map<std::string, std::shared_ptr<const PolicySpec>> of_teams;  // by the team, in lower case
    // The left join keeps a policy whose active version has no row. Every team that the second
    // query names therefore has an entry in `of_teams`, and `at` below relies on it; the
    // conditions of the two queries have to stay the same.
    for (auto& row : db.query("SELECT p.kind='team', lower(p.principal), v.spec FROM src._tavro_policies p"
                              " LEFT JOIN src._tavro_policy_versions v ON v.name=p.name AND"
                              " v.version=p.active_version WHERE p.retired=0 AND p.active_version IS NOT NULL")) {
        const auto kind = row.integer(0) == 1 ? PolicyKind::team : PolicyKind::client;
        auto parsed = parse_policy_spec(kind, parse_json(row.view(2)).value_or(nullptr), scripts);
        // A specification that no longer reads grants nothing.
        if (!parsed.errors.empty()) parsed.spec = {.kind = kind, .unlisted_tables_hidden = true};
        auto policy = std::make_shared<const PolicySpec>(std::move(parsed.spec));
        if (kind == PolicyKind::team)
            of_teams[row.text(1)] = std::move(policy);
        else
            bound.push_back({std::move(policy)});
    }
    // The pairs are sorted before they are gathered, so that people with the same teams give the
    // same text and DISTINCT leaves one of them. Two members of both "Sales" and "ops" give
    // ["ops","sales"] once. Teams without a policy in force are left out, and somebody who has no
    // others forms no group.
    for (auto& row : db.query("SELECT DISTINCT json_group_array(team) FROM (SELECT DISTINCT email, lower(team) AS team"
                              " FROM src._tavro_team_members ORDER BY 1, 2) WHERE team IN"
                              " (SELECT lower(principal) FROM src._tavro_policies WHERE kind='team' AND retired=0"
                              " AND active_version IS NOT NULL) GROUP BY email")) {
        auto& policies = bound.emplace_back();
        for (const auto& team : stored_text_list(row.view(0))) policies.push_back(of_teams.at(team));
    }
    return bound;
}

// In lower case.
std::set<std::string> names_in_hidden_entries(db::Connection& db) {
    std::set<std::string> names;
    if (!file_has_table(db, "_tavro_people")) return names;
    for (auto& row : db.query("SELECT hidden FROM src._tavro_people"))
        for (const std::string_view entry : stored_text_list(row.view(0)))
            names.insert(ascii_lower(trim(entry.substr(0, entry.find('.')))));
    return names;
}

enum class Reads { nothing, in_part, whole };

// What somebody reads of a table or a view.
Reads reads_of(const Caller& caller, VisibleDefinitions& views, const std::string& name, bool is_view) try {
    // Nobody reads a view of which something is hidden from them. A policy may leave them a part.
    if (is_view && !views.contains_view(name)) return Reads::nothing;
    // The question names no view, so for somebody whom it finds bound, each view that they can see
    // counts as read in part.
    if (is_view) return views.bound_by_policy() ? Reads::in_part : Reads::whole;
    const auto& sight = caller.sight();
    if (!sight.sees(name)) return Reads::nothing;
    return sight.sees_every_row(name) && sight.sees_every_column(name) ? Reads::whole : Reads::in_part;
} catch (const Unfinished&) {
    // A policy that is still being checked shows the table.
    return Reads::in_part;
}

}  // namespace

Names tables_kept_from_somebody(db::Connection& db, const ScriptMasks& scripts, const TransferContents& contents) {
    const auto policies = policies_in_force(db, scripts);
    const auto hidden = names_in_hidden_entries(db);
    Names kept;
    for (const auto& table : contents.tables) {
        // The schema has to be given, because the workspace may have a table of the same name with
        // other columns.
        const auto columns = db.texts("SELECT name FROM pragma_table_info(?,'src')", table);
        const auto keep_some = [&](const BoundTogether& bound) { return !is_shown_whole(bound, table, columns); };
        // One group that misses something is enough. Hidden entries are compared in lower case, as
        // they were collected.
        if (hidden.contains(ascii_lower(table)) || std::ranges::any_of(policies, keep_some)) kept.push_back(table);
    }
    for (const auto& view : contents.views)
        if (hidden.contains(ascii_lower(view))) kept.push_back(view);
    return kept;
}

Json readers_of_tables(Store& store, const Names& tables) try {
    // The comparison makes this a key of `groups` below, where tables with equal lists fall
    // together.
    struct Readers {
        Names whole, in_part;
        auto operator<=>(const Readers&) const = default;
    };
    std::map<std::string, Readers> readers;
    const auto views = store_reader(store)->texts("SELECT name FROM _tavro_tables WHERE kind='view'");
    // The answers stand in the order of `tables`, one for each, and are found again by position.
    std::map<std::string, std::vector<Reads>> known;  // by the policies and what is hidden besides
    const auto people = list_people(store);
    for (const JsonView listed : people.at("people")) {
        const Caller caller(store, stored_person(store, listed.text("email")));
        if (!caller.person.may("read")) continue;
        // People with equal policy labels and equal hidden entries share one answer, so the tables
        // are examined once for them all. Whatever else `reads_of` comes to depend on has to enter
        // this key, or one person would get the answer of another.
        const auto [seen, is_new] =
            known.try_emplace(json_text(Json{policy_labels(caller.policies()), caller.person.hidden}));
        if (is_new) {
            VisibleDefinitions visible(caller);
            for (const auto& table : tables)
                seen->second.push_back(reads_of(caller, visible, table, contains(views, table)));
        }
        // Each list of readers follows the order of the people. Tables with the same readers thus
        // have equal lists, which the grouping needs.
        for (std::size_t i = 0; i < tables.size(); ++i) {
            if (seen->second[i] == Reads::whole) readers[tables[i]].whole.push_back(caller.person.email);
            if (seen->second[i] == Reads::in_part) readers[tables[i]].in_part.push_back(caller.person.email);
        }
    }
    std::map<Readers, Names> groups;
    // A table that nobody reads gets empty lists here, and so it still appears in the answer.
    for (const auto& table : tables) groups[readers[table]].push_back(table);
    Json list = Json::array();
    for (const auto& [who, names] : groups)
        list.push_back({{"tables", names}, {"readers", who.whole}, {"in_part", who.in_part}});
    return list;
} catch (const Error& error) {
    throw Error(fmt::format("everything was imported, but it is not known who can read it now: {}", error.what()));
}

}  // namespace tavro
