#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "policy/caller.h"
#include "store/store.h"

// What the console and the desktop window show of a workspace. Nothing here writes.
namespace tavro {

// For the window, as the local owner: tables with their row counts, health, schedules and the whole inventory.
Json console_overview(Store& store);

// For the console: people, connectors, schedules, health, feedback and activity. Of secrets it tells only which are
// set.
Json console_admin_overview(Store& store);

// For a person who does not manage the workspace: its health, as far as they may know it.
Json console_summary(const Caller& caller);

// One part of the data page, as the local owner. Only the part "rows" takes a table.
Json console_data(Store& store, std::string_view part, const std::optional<std::string>& table);

// The entries that agents left, newest first.
Json newest_feedback(db::Connection& db, int count);

}  // namespace tavro
