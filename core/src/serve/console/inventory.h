#pragma once

#include "base/json.h"
#include "store/store.h"

namespace tavro {

// Describes a whole workspace for the people who run it: {connectors, tables, questions, checks}, each entry with what
// it is built from (`up`) and what is built from it (`down`). The lists are capped. They hold no secret and no code.
Json console_inventory(Store& store);

}  // namespace tavro
