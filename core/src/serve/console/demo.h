#pragma once

#include "base/json.h"
#include "store/store.h"

namespace tavro {

// Fills the workspace with a small fictional business: two tables, a view, a question and a check. A load that failed
// half-way is completed by the next. Nothing changes where the demo is complete, or where one of its names is somebody
// else's.
Json console_demo_data(Store& store);

}  // namespace tavro
