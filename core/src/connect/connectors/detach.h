#pragma once

#include <string>

#include "base/json.h"
#include "policy/caller.h"

namespace tavro {

class LiveConnectors;

struct DetachRequest {
    std::string connector;
    std::string mode = "keep";  // "keep": the tables become archives. "purge": they are dropped after a backup.
    bool remove = false;        // the connector itself goes too, after a backup
    bool confirm = false;       // without it nothing changes, and the answer tells what would
};

// Takes a connector out of service: its schedules, secrets, tokens and unfinished sign-ins go, its definition and the
// rows' history stay. Needs `schema`, for a purge or a removal also `destructive`, and every stream whole. The active
// policies need a new check afterwards.
Json connector_detach(LiveConnectors& live, const Caller& caller, const DetachRequest& request);

}  // namespace tavro
