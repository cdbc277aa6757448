#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "policy/caller.h"
#include "store/backups.h"

// What the console and the desktop window show of a workspace: to an administrator everything, to anybody else what
// they may see. Nothing here writes.
namespace tavro {

// For the window: tables with their row counts, health, schedules and the whole inventory.
Json console_overview(const Caller& caller, const DailyBackups& backups);

// For the console: people, connectors, schedules, health, feedback and activity. Of secrets it tells only which are
// set.
Json console_admin_overview(const Caller& caller, const DailyBackups& backups);

// For an administrator: what agents have asked for and only a person decides, and how many changes no provider took.
Json waiting_for_person(const Caller& caller);

// The people of the workspace, without those hidden entries of theirs that name what the caller does not see.
Json console_people(const Caller& caller);

// For a person who does not manage the workspace: its health, as far as they may know it.
Json console_summary(const Caller& caller, const DailyBackups& backups);

// One part of the data page. Only the part "rows" takes a table.
Json console_data(const Caller& caller, const DailyBackups& backups, std::string_view part,
                  const std::optional<std::string>& table);

// The entries that agents left, newest first. They may quote any value, so that only a caller who sees everything reads
// those of others.
Json newest_feedback(const Caller& caller, int count);

}  // namespace tavro
