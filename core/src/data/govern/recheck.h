#pragma once

#include "store/store.h"

namespace tavro {

// Holds every active policy against the tables as they are now. What a person must look at becomes a review task, which
// goes when its reason goes; a policy whose rules no longer compile, or whose leak probes fail, is closed. The store
// calls it after every change of the schema, and whoever changes a policy after that. It waits for no first check
// (govern/first_checks.h), which tries what changes meanwhile. Its failures are logged: the change itself succeeded.
void recheck_active_policies(Store& store) noexcept;

}  // namespace tavro
