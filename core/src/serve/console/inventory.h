#pragma once

#include "base/json.h"
#include "policy/caller.h"

namespace tavro {

// Describes what the caller may know of a workspace: {connectors, tables, questions, checks}, each entry with what it
// is built from (`up`) and what is built from it (`down`). They hold no secret and no code. Lists that are
// cut have a count in `unlisted`, by the kind of object.
Json console_inventory(const Caller& caller);

}  // namespace tavro
