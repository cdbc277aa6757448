#pragma once

#include "base/json.h"
#include "store/people.h"
#include "store/store.h"

namespace tavro {

// What needs attention in a workspace, of what the person may know: lists of what is wrong, and one sentence for each
// kind of trouble under `problems`. Needs `read`.
Json workspace_health_report(Store& store, const Person& person);

}  // namespace tavro
