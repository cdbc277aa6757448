#pragma once

#include "base/json.h"
#include "db/connection.h"
#include "govern/records.h"
#include "store/store.h"

namespace tavro {

// What a version of a policy does to the tables that the workspace has now, for the person who decides about it. Null
// for a damaged specification.
//
//   {people, bound_alone, tables: [{table, rows, open, masked: [{column, mask, example, shown}], hidden}],
//    hidden_tables, kept_tables}
//
// `people` are the members whom the policy binds, and `bound_alone` those of them whom no other policy binds, who see
// everything once it ends. Both are null where it binds whoever comes through an agent client. `rows` is the condition
// for the rows that they see, and null for all. `shown` is what the mask leaves of an example; both are null for a mask
// that is a script. An agent client's policy keeps what it does not name as its caller sees it.
Json policy_effect(Store& store, db::Connection& db, const PolicyVersion& version);

// [{what, before, after}] for each table, column and row condition that differs between two such effects, in words.
Json effect_changes(const Json& before, const Json& after);

}  // namespace tavro
