#pragma once

#include "base/json.h"
#include "policy/caller.h"
#include "store/backups.h"

namespace tavro {

// What needs attention in a workspace, of what the person may know: lists of what is wrong, and one sentence for each
// kind of trouble under `problems`. Needs `read`.
Json workspace_health_report(const Caller& caller, const DailyBackups& backups);

// The same for people's pages, which get the parts of each problem too: `attention` is a list of {kind, text, names}.
// The kind is empty but for what a page words itself or leaves out.
Json health_to_draw(const Caller& caller, const DailyBackups& backups);

}  // namespace tavro
