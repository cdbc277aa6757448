#pragma once

#include "base/json.h"
#include "policy/caller.h"
#include "store/backups.h"

namespace tavro {

// What needs attention in a workspace, of what the person may know: lists of what is wrong, and one sentence for each
// kind of trouble under `problems`. Needs `read`.
Json workspace_health_report(const Caller& caller, const DailyBackups& backups);

}  // namespace tavro
