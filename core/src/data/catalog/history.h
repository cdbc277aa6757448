#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "db/connection.h"
#include "policy/caller.h"
#include "policy/history.h"

// Every change of a row of a people's table is recorded in `_tavro_history` by triggers of that table: whoever writes,
// and however, in the same transaction.
namespace tavro {

// Makes the triggers of the table anew: after every change of its columns, in the same transaction. They also refuse
// what is no date in a datetime column, and move `_updated_at`, but only when a tracked value really changes.
void create_history_triggers(db::Connection& db, std::string_view table);
// Gives the triggers of tables from earlier releases the rules for new values.
void renew_history_triggers(db::Connection& db);
// Switches the history off for a change that is no change of the records. The same transaction must create the triggers
// again.
void drop_history_triggers(db::Connection& db, std::string_view table);

// The columns whose values, as a JSON list, name a row of the table in the history.
std::vector<std::string> history_key_columns(db::Connection& db, std::string_view table);

// The changes that the person may see. The `row_key` of the request may come from an answer, or be the only value of
// the row's key. Needs `read`.
Json table_history(const Caller& caller, HistoryRequest request);

}  // namespace tavro
