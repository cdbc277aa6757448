#pragma once

#include <string>

#include "base/json.h"
#include "policy/caller.h"

namespace tavro {

// Looks at some rows of a table as the person may read them, finds the columns that hold personal data by their names
// and values, and proposes a mask for each, ready for a policy. Changes nothing.
Json extension_anonymization_suggest(const Caller& caller, const std::string& table);

}  // namespace tavro
