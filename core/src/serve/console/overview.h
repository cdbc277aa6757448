#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "policy/caller.h"
#include "store/backups.h"

// What the console and the desktop window show of a workspace: to an administrator everything, to anybody else what
// they may see. Only the demo writes.
namespace tavro {

// For the window: tables with their row counts, health, schedules and the whole inventory.
Json console_overview(const Caller& caller, const DailyBackups& backups);

// Describes what the caller may know of a workspace: {connectors, tables, questions, checks}, each entry with what it
// is built from (`up`) and what is built from it (`down`). They hold no secret and no code. Lists that are
// cut have a count in `unlisted`, by the kind of object.
Json console_inventory(const Caller& caller);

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

struct ActivityPage {
    std::string search = "";            // a part of who did it, of what was done or of what it was about
    std::string from = "", until = "";  // only entries from then on, and before then, in UTC as their own times
    std::optional<std::int64_t> before = std::nullopt;  // the `id` of an entry: only older ones
    Json left_out = Json::array();                      // the tools whose calls are not asked for
};
// {audit, has_more}: who did what to which table or person, newest first. Older entries may quote values, so whoever
// does not see everything reads only their own.
Json activity(const Caller& caller, const ActivityPage& page);

// Fills the workspace with a small fictional business: two tables, a view, a question and a check. A load that failed
// half-way is completed by the next. Nothing changes where the demo is complete, or where one of its names is somebody
// else's. For a person who manages the workspace.
Json console_demo_data(const Caller& caller);

}  // namespace tavro
