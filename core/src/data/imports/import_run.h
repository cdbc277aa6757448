#pragma once

#include <string>

#include "base/json.h"
#include "policy/caller.h"

namespace tavro {

struct ImportRequest {
    std::string file;  // its id or name
    std::string recipe = {};
    bool dry_run = true;
    bool accept_rejects = false;     // load the valid lines although others were refused
    Json settings = Json::object();  // the arguments that hold ImportSettings; laid over those of the recipe
};

// Loads a stored CSV file into a table, by key: every valid line or, when anything fails, none. Lines that cannot be
// taken exactly as they are get refused with their numbers. A real run needs a dry run of the same content and settings
// before it. Needs `write` and `read`, to replace a period `destructive` too, and no access policy on the person.
Json import_run(const Caller& caller, const ImportRequest& request);

}  // namespace tavro
