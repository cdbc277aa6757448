#pragma once

#include "base/json.h"
#include "policy/caller.h"

namespace tavro {

// Fills the workspace with a small fictional business: two tables, a view, a question and a check. A load that failed
// half-way is completed by the next. Nothing changes where the demo is complete, or where one of its names is somebody
// else's. For a person who manages the workspace.
Json console_demo_data(const Caller& caller);

}  // namespace tavro
