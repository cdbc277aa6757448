#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "policy/caller.h"
#include "store/store.h"

// Teams are what team policies bind. People decide who belongs to one, never agents. A team may be linked to a group of
// an outside directory: its members then change only when the group does.
namespace tavro {

// What teams and policies may be called: 1 to 60 letters and digits of any script, blanks, "-", "_" and
// ".".
bool is_governed_name(std::string_view name);

// Refuses a policy for a team that does not exist: it would bind nobody.
void require_team(db::Connection& db, const std::string& name);

struct Team {
    std::string name;
    std::string description;
    std::vector<std::string> members;  // one text may hold several addresses, apart by commas, semicolons or blanks
};
struct TeamLink {
    std::string source;
    std::string reference;  // of the group in its source
};

// Creates the team, or replaces its description and its members. The answer's `see_now` tells what those see from now
// on whom other policies bind than before. Refuses a linked team, and one that has a policy to anybody from whom
// something is kept: they would decide who sees it.
Json team_set(const Caller& caller, const Team& team);
// Saves only which members were changed, and refuses like team_set.
Json team_change(const Caller& caller, const std::string& name, const ListChanges& members);
// What such a change would open and close, and to whom. Nothing is saved. Gives {leaving, unread, sights}. `unread` are
// those who join without the right to read, so that no policy shows them anything. An address that has never called
// counts with the rights of newcomers. `sights` leaves out whoever would see the same as before:
//
//   {people, opens, closes, changes: [{table, rows: {grow, every, before, after},
//                                      columns: [{names, before, after}]}], sees}
//
// `opens`, `closes` and `sees` name tables, and `sees` is null where no policy would bind those people. `changes` are
// those in the tables that they see before and after. Of columns they tell how their values are shown: "full", "some"
// in full, depending on the row, "masked", or "" where the column is hidden. Both times are the same where only the
// rules differ. `rows` is null for the same rows. It tells whether they see more of them then, whether one of both
// times it is every row, and how many rows they are: a number, "more than 1,000", or null. Only the first eight tables
// have numbers.
Json team_preview(const Caller& caller, const std::string& name, const ListChanges& members,
                  const std::vector<std::string>& rights_of_newcomers);
// Saves a team on behalf of the outside directory, linked or not. Without a link, the stored one is removed.
Json team_set_linked(Store& store, const Team& team, const std::optional<TeamLink>& link);

// Refuses like team_set, and a team that an active policy binds: its members would then see everything.
Json team_delete(const Caller& caller, const std::string& name);
Json team_delete_linked(Store& store, const std::string& name);

// For whoever may govern, and for people who see everything. A team's `policy` is the one that binds it, and null while
// it is only a draft.
Json team_list(const Caller& caller);
Json teams_with_sources(Store& store);

}  // namespace tavro
