#pragma once

#include "store/store.h"
#include "transforms/builtin_packs.h"
#include "transforms/column_script.h"

namespace tavro {

// Gives a workspace's connections their scripts as SQL functions: the masks of access policies ("x_<transform>" and
// "<pack>.<transform>") on those that read under a policy, and "<pack>_<transform>" everywhere. Each function exists
// whether it may run or not, so that no view breaks; while a person has not granted it, it gives NULL.
StoreHooks script_functions();

// A pack's transform as a hook runs it in this workspace. Pseudonyms come from a secret of the workspace. What policies
// show has another one than what streams store, because whoever defines a stream can let it label guesses.
ColumnScript pack_script(const Store& store, const PackTransform& transform, std::string_view hook);

}  // namespace tavro
