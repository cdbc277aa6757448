#pragma once

#include <string>

#include "base/json.h"
#include "policy/caller.h"

namespace tavro {

// Drop a table or a view after a backup of the workspace; without the backup nothing is dropped. Row history stays. The
// answer's `now_failing` names what mentions the dropped object.

Json table_drop(const Caller& caller, const std::string& name);
Json view_drop(const Caller& caller, const std::string& name);

// The drop itself, in the caller's transaction: the table, its view of active rows and their catalogue entries.
void drop_table(db::Connection& writer, const std::string& name);
// The same for a view, with the stored rows of a persisted one. The view need not exist.
void drop_view(db::Connection& writer, const std::string& name);

}  // namespace tavro
