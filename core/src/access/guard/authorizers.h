#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "db/connection.h"
#include "policy/authorizer.h"
#include "policy/views.h"
#include "seal/seal_guard.h"
#include "store/people.h"

// The judges of SQL from outside: SQLite asks them about every action of a statement before it runs.
namespace tavro {

// Why actions were denied, in order. Belongs to the call and outlives its authorizer.
using Reasons = std::vector<Refusal>;

// Joined by "; ", the same reason only once in a row. With the SQL that the caller wrote it tells nothing of tables and
// columns that only the views in it name: those may be hidden from them.
std::string refusal_text(const Reasons& reasons, std::optional<std::string_view> asked = std::nullopt);

inline constexpr std::string_view kHiddenInView = "a view in this statement reads what is not in your rights";
// Whether every word of the name stands in the SQL.
bool names_only_asked(std::string_view name, std::string_view asked);

// Objects that cannot be computed any more, with the sentence that says why.
using MissingObjects = std::map<std::string, std::string, std::less<>>;

// For queries without an access policy: what the person may read, and nothing else.
db::Connection::Authorizer read_authorizer(Person person, MissingObjects missing, Reasons& reasons);

// For every write whose SQL or values come from an agent, a person or a connector. The person, the seals and the
// system's own tables decide; the triggers that record the history of rows may do their work. The visible tables are
// given for SQL that was written by someone under an access policy: a copy, a condition or a count in it would tell
// what the policy keeps back, so it touches only what they see as it is stored.
db::Connection::Authorizer write_authorizer(Person person, SealGuard seals, std::optional<VisibleTables> visible,
                                            Reasons& reasons);

// What is said of a write to a table that the writer's own access policy rests on.
std::string deciding_table_refusal(std::string_view table);

// History triggers are known by this start of the accessor. Only a trigger or a view is ever the accessor, a WITH
// clause is not (third_party/patches), and the name of a view begins with a letter (sql::check_object_name).
inline constexpr std::string_view kHistoryTrigger = "_mh_";

}  // namespace tavro
