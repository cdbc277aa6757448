#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "db/connection.h"
#include "policy/authorizer.h"
#include "policy/sight.h"
#include "seal/seal_guard.h"

// The judges of SQL from outside: SQLite asks them about every action of a statement before it runs.
namespace tavro {

// Joins the reasons with "; ", leaving out direct repetitions. What a view reads is told only to whoever sees
// everything.
std::string refusal_text(const Refusals& reasons, bool sees_everything);

inline constexpr std::string_view kHiddenInView =
    "a view in this statement reads what is not in your rights, or is broken";

// Objects that cannot be computed any more, with the sentence that says why.
using MissingObjects = std::map<std::string, std::string, std::less<>>;

// The authorizer of a query by somebody whom no access policy binds. It allows only reading what the person may read.
db::Connection::Authorizer read_authorizer(Person person, MissingObjects missing, Refusals& reasons);

// The authorizer of every write whose SQL or values come from an agent, a person or a connector. It checks the person's
// rights, the seals and the system's own tables, and lets the history triggers do their work. SQL that is written by
// somebody under an access policy may read only what they see unfiltered and unmasked, because a copy, a condition or a
// count would reveal the rest, and insert only where they see every column unmasked. `closed_keys` holds the columns
// that it may not change (closed_key_columns), by table. The sight must outlive the authorizer.
using KeyColumns = std::map<std::string, std::set<std::string>, std::less<>>;
db::Connection::Authorizer write_authorizer(const Sight& sight, bool is_sql, SealGuard seals, KeyColumns closed_keys,
                                            Refusals& reasons);

// The refusal of a change to a table as Sight::decides tells it.
std::string deciding_table_refusal(std::string_view table);

// History triggers are known by this start of the accessor. Only a trigger or a view is ever the accessor, a WITH
// clause is not (third_party/patches), and the name of a view begins with a letter (sql::check_object_name).
inline constexpr std::string_view kHistoryTrigger = "_mh_";

}  // namespace tavro
