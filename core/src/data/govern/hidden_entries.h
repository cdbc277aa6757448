#pragma once

#include <string>
#include <vector>

#include "base/json.h"
#include "store/store.h"

namespace tavro {

// Those of a person's hidden entries that name no table or column of the workspace and would hide nothing, each with
// the entry that was probably meant: {"salaris": "salaries"}. That is null where nothing has a similar name.
Json unknown_hidden_entries(Store& store, const std::vector<std::string>& entries);

}  // namespace tavro
