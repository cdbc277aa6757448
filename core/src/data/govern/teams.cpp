/*
 * Saves, deletes, previews and lists teams. Changes by a caller and those from the outside
 * directory share set_team and remove_team, which run a `prepare` step and the change itself in
 * one transaction and write the audit after it. For a caller that step holds the permission
 * checks; for the directory it stores the link, or does nothing. The answer to a save compares the
 * policies that bind the people before and after it, while team_preview works on a reader and
 * leaves the finer comparison to SightChanges.
 */
#include "govern/teams.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <set>

#include "base/ascii.h"
#include "base/text.h"
#include "db/connection.h"
#include "govern/sight_changes.h"
#include "policy/effective.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestName = 60;
// The name under which the changes of an outside directory are recorded.
constexpr std::string_view kDirectoryActor = "admin";

using Members = std::set<std::string>;

// Gives the addresses in lower case, sorted and without duplicates, which the comparisons with
// stored members rely on.
Members normal_members(const std::vector<std::string>& given) {
    constexpr std::string_view kApart = ",; \t\r\n";
    Members members;
    for (std::string_view rest : given) {
        while (!rest.empty()) {
            const auto address = rest.substr(0, rest.find_first_of(kApart));
            // The separator goes with the address, and min covers the last one, which has none
            // after it. Splitting "a, b" gives "a", then an empty piece between comma and blank,
            // which is skipped, then "b".
            rest.remove_prefix(std::min(rest.size(), address.size() + 1));
            if (address.empty()) continue;
            // One bad address refuses the whole list.
            if (!is_address(address))
                throw Error(fmt::format("'{}' is no e-mail address: a member is named by theirs", address));
            members.insert(lower(address));
        }
    }
    return members;
}

// Refuses a team that follows a group, and one that has a policy to anybody from whom something is kept: they would
// decide who sees it, be it once the policy comes into force.
void require_may_change(db::Connection& db, const Caller& caller, const std::string& team) {
    for (auto& row : db.query("SELECT source_ref FROM _tavro_teams WHERE name=? AND source IS NOT NULL", team))
        throw Error(
            fmt::format("team '{}' is linked to Google group {}: change the group in Google, or unlink the team", team,
                        row.view(0)));
    // A policy that is only a draft counts here as well, unlike in delete_team, which asks for an
    // active version.
    const auto* policies =
        "SELECT count(*) FROM _tavro_policies WHERE kind='team' AND retired=0 "
        "AND principal=? COLLATE NOCASE";
    if (db.count(policies, team) > 0) require_full_sight(caller);
}

// Refuses a name that differs from another team's only in case: policies find their team without case, so the two would
// share them.
void refuse_other_case(db::Connection& db, const std::string& name) {
    // The team's own name is left out of the search, so that saving an existing team again is not
    // refused.
    for (const auto& other : db.texts("SELECT name FROM _tavro_teams WHERE name<>?", name))
        if (lower(other) == lower(name))
            throw Error(
                fmt::format("the team '{}' exists: a second name must differ in more than its capitals", other));
}

std::vector<std::string> members_of(db::Connection& db, const std::string& team) {
    return db.texts("SELECT email FROM _tavro_team_members WHERE team=? ORDER BY email", team);
}

void save_team(db::Connection& db, const Team& team, const Members& members) {
    refuse_other_case(db, team.name);
    // Only the description is replaced on conflict; source and source_ref stay, so the link that
    // team_set_linked writes just before this survives.
    db.run(
        "INSERT INTO _tavro_teams(name, description) VALUES(?,?) "
        "ON CONFLICT(name) DO UPDATE SET description=excluded.description",
        team.name, team.description);
    // The list is replaced as a whole, so `members` must hold everybody who stays, not only those
    // who join.
    db.run("DELETE FROM _tavro_team_members WHERE team=?", team.name);
    for (const auto& email : members)
        db.run("INSERT INTO _tavro_team_members(team, email) VALUES(?,?)", team.name, email);
}

// {", joined: ana@x.org, left: bo@x.org"}. The audit keeps only the beginning of a long entry, so that many people take
// several.
std::vector<std::string> membership_changes(const std::vector<std::string>& former, const Members& members) {
    constexpr std::size_t kLongest = 110;
    std::vector<std::string> joined, left;
    // set_difference needs both sides sorted alike: the set is ordered, and members_of orders by
    // address.
    std::ranges::set_difference(members, former, std::back_inserter(joined));
    std::ranges::set_difference(former, members, std::back_inserter(left));
    // Starting with one empty entry means that a save which moves nobody, such as a new
    // description, still gets one line in the audit.
    std::vector<std::string> entries(1);
    for (const auto& [change, people] : {std::pair(", joined: ", joined), {", left: ", left}}) {
        bool is_named = false;
        for (const auto& email : people) {
            // With 100 bytes in the entry, an address of 12 would make 112, over 110, so it opens
            // a new entry, and clearing is_named repeats the label there. Label and separator are
            // not counted, so an entry can end slightly longer than the limit.
            if (!entries.back().empty() && entries.back().size() + email.size() > kLongest) {
                entries.emplace_back();
                is_named = false;
            }
            entries.back() += (is_named ? ", " : change) + email;
            is_named = true;
        }
    }
    return entries;
}

// What the team policies leave each person to see, by their address.
using Views = std::map<std::string, std::string>;

// Takes the writer's connection, so that the call after save_team reads the membership of the same
// transaction.
Views views_of(db::Connection& db, const Members& people) {
    Views views;
    for (const auto& email : people) {
        const auto policies = policy_labels(binding_policies(db, {.email = email}));
        views[email] = policies.empty() ? "everything that their rights allow: no policy binds them"
                                        : "what these policies show: " + join(policies, ", ");
    }
    return views;
}

// Tells what whoever joined or left the team sees from now on, where that is something else than before.
Json changed_views(db::Connection& db, const Views& before, const Members& people) {
    // `before` must hold each of these people, or at() throws; set_team passes the same set both
    // times.
    Json changed = Json::object();
    for (const auto& [email, view] : views_of(db, people))
        if (before.at(email) != view) changed[email] = view;
    return changed;
}

// The rights of newcomers stand in only for an address without a row in _tavro_people; a known
// person is judged by their own.
bool can_read(db::Connection& db, const Person& person, const std::vector<std::string>& rights_of_newcomers) {
    const bool is_known = db.count("SELECT count(*) FROM _tavro_people WHERE email=?", person.email) > 0;
    return is_known ? person.may("read") : contains(rights_of_newcomers, "read");
}

// Saves the team, after `prepare(db, team)` in the same transaction.
template <typename Prepare>
Json set_team(Store& store, Team team, std::string_view actor, Prepare&& prepare) {
    if (!is_governed_name(team.name))
        throw Error("a team name is letters, digits, space, - _ . (60 characters at most)");
    std::vector<std::string> changes;
    Json answer = with_writer(store, actor, [&](db::Connection& db) {
        // This comes first because it may refuse, and because team_change fills in the description
        // and the members here, which are read just below.
        prepare(db, team);
        const auto members = normal_members(team.members);
        const auto former = members_of(db, team.name);
        changes = membership_changes(former, members);
        auto people = members;
        // Both former and new members are needed: whoever leaves can see something else afterwards
        // as much as whoever joins.
        people.merge(normal_members(former));
        // Must be taken before save_team, or both views would come from the new membership and
        // `see_now` would stay empty.
        const auto before = views_of(db, people);
        save_team(db, team, members);
        Json saved = {{"team", team.name}, {"members", members}};
        if (auto changed = changed_views(db, before, people); !changed.empty()) saved["see_now"] = std::move(changed);
        return saved;
    });
    // Written after the transaction, so a save that throws leaves no "ok" in the audit.
    for (const auto& change : changes)
        record_audit(store, actor, "team_set", "ok",
                     fmt::format("{}: {} member(s){}", team.name, answer.at("members").size(), change));
    return answer;
}

Json delete_team(db::Connection& db, const std::string& name) {
    // This holds for the directory too, since both ways of deleting come through here.
    if (const auto policy = db.find<std::string>("SELECT name FROM _tavro_policies WHERE kind='team' AND retired=0 "
                                                 "AND principal=? COLLATE NOCASE AND active_version IS NOT NULL",
                                                 name))
        throw Error(
            fmt::format("the policy '{}' binds the team '{}', and without the team its members would see everything: "
                        "retire the policy first",
                        *policy, name));
    db.run("DELETE FROM _tavro_team_members WHERE team=?", name);
    return {{"removed", db.run("DELETE FROM _tavro_teams WHERE name=?", name)}};
}

// Deletes the team, after `prepare(db)` in the same transaction.
template <typename Prepare>
Json remove_team(Store& store, const std::string& name, std::string_view actor, Prepare&& prepare) {
    Json answer = with_writer(store, actor, [&](db::Connection& db) {
        prepare(db);
        return delete_team(db, name);
    });
    // Deleting a name that no team has is no error: the answer is 0 and the audit gets no entry.
    if (answer.at("removed") != 0) record_audit(store, actor, "team_delete", "ok", name);
    return answer;
}

}  // namespace

// The name must come through unchanged when other symbols are dropped and its ends are trimmed:
// "a/b" and " a" are both refused. The length is counted in characters, not bytes.
bool is_governed_name(std::string_view name) {
    return !name.empty() && char_count(name) <= kLongestName && replace_symbols(name, "", " -_.") == name &&
           trim(name) == name;
}

void require_team(db::Connection& db, const std::string& name) {
    if (db.count("SELECT count(*) FROM _tavro_teams WHERE name=?", name) == 0)
        throw Error(fmt::format(
            "the team '{}' does not exist: the administrator creates teams (`team_list` shows them)", name));
}

Json team_set(const Caller& caller, const Team& team) {
    return set_team(caller.store, team, caller.person.email,
                    [&](db::Connection& db, const Team& saved) { require_may_change(db, caller, saved.name); });
}

// Starts with the name alone and reads the stored description and members inside the transaction,
// so that changes somebody else saved meanwhile are kept and only the given ones are applied to
// them.
Json team_change(const Caller& caller, const std::string& name, const ListChanges& members) {
    return set_team(caller.store, {.name = name}, caller.person.email, [&](db::Connection& db, Team& team) {
        require_may_change(db, caller, name);
        for (auto& row : db.query("SELECT coalesce(description,'') FROM _tavro_teams WHERE name=?", name)) {
            team.description = row.text(0);
            team.members = members_of(db, name);
            apply(members, team.members);
            return;
        }
        // Reached only when the query found no row; otherwise set_team would create a team of that
        // name anew.
        throw Error(fmt::format("the team '{}' was removed meanwhile: nothing was saved", name));
    });
}

Json team_preview(const Caller& caller, const std::string& name, const ListChanges& changes,
                  const std::vector<std::string>& rights_of_newcomers) {
    auto db = store_reader(caller.store);
    require_may_change(*db, caller, name);
    const auto members = members_of(*db, name);
    ListChanges moves;
    // Drops what would change nothing, such as adding somebody who is a member already, so `moves`
    // holds real changes and its size decides whether rows are counted.
    for (const auto& [given, joins] : changes)
        for (const auto& email : normal_members({given}))
            if (contains(members, email) != joins) moves.emplace_back(email, joins);
    SightChanges sights(caller.store, moves.size() == 1);
    Json leaving = Json::array(), unread = Json::array();
    std::map<std::string, std::vector<std::string>> people_by_sight;
    for (const auto& [email, joins] : moves) {
        if (!joins) leaving.push_back(email);
        const auto person = stored_person(caller.store, email);
        // Somebody who cannot read is not compared. If they leave, they are still told under
        // `leaving`, added above.
        if (!can_read(*db, person, rights_of_newcomers)) {
            if (joins) unread.push_back(email);
            continue;
        }
        // All the person's teams matter, not just this one: for a member of A and B who leaves B,
        // {A, B} is compared with {A}.
        const auto before = db->texts("SELECT team FROM _tavro_team_members WHERE email=?", email);
        auto after = before;
        apply({{name, joins}}, after);
        const auto sight = sights.of(person, before, after);
        // The text of the comparison serves as the key, so people with the same change end up in
        // one entry; it is parsed back below and joined to their names.
        if (!sight.is_null()) people_by_sight[json_text(sight)].push_back(email);
    }
    Json told = Json::array();
    for (const auto& [text, people] : people_by_sight) {
        told.push_back({{"people", people}});
        told.elements().back().update(parse_json(text).value());
    }
    return {{"leaving", std::move(leaving)}, {"unread", std::move(unread)}, {"sights", std::move(told)}};
}

// Asks for no caller's permission. The link is stored before the members, and a missing one writes
// nulls over the source and its reference.
Json team_set_linked(Store& store, const Team& team, const std::optional<TeamLink>& link) {
    return set_team(store, team, kDirectoryActor, [&](db::Connection& db, const Team&) {
        db.run(
            "INSERT INTO _tavro_teams(name, source, source_ref) VALUES(?,?,?) "
            "ON CONFLICT(name) DO UPDATE SET source=excluded.source, source_ref=excluded.source_ref",
            team.name, link ? std::optional(link->source) : std::nullopt,
            link ? std::optional(link->reference) : std::nullopt);
    });
}

Json team_delete(const Caller& caller, const std::string& name) {
    return remove_team(caller.store, name, caller.person.email,
                       [&](db::Connection& db) { require_may_change(db, caller, name); });
}

Json team_delete_linked(Store& store, const std::string& name) {
    // Nothing is checked beforehand, so a linked team can be deleted here, which team_delete
    // refuses.
    return remove_team(store, name, kDirectoryActor, [](db::Connection&) {});
}

Json team_list(const Caller& caller) {
    require_governing_sight(caller);
    auto db = store_reader(caller.store);
    auto teams = db->objects(R"sql(
SELECT name AS team, coalesce(description,'') AS description, source, source_ref,
    (SELECT p.name FROM _tavro_policies p WHERE p.principal=t.name COLLATE NOCASE AND p.kind='team' AND p.retired=0)
        AS policy
FROM _tavro_teams t ORDER BY name)sql");
    // Members are read with one query for each team, on the same reader as the list.
    for (auto& team : teams) team["members"] = members_of(*db, team["team"].get<std::string>());
    return {{"teams", std::move(teams)},
            {"note",
             "membership is set by the administrator; this list is read-only for you. A team with a source follows a "
             "Google group: its members change only when the group changes"}};
}

Json teams_with_sources(Store& store) {
    auto db = store_reader(store);
    return {{"teams", db->objects("SELECT name, source, source_ref FROM _tavro_teams ORDER BY name")}};
}

}  // namespace tavro
