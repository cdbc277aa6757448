#pragma once

#include <string>

#include "base/json.h"
#include "db/limits.h"
#include "policy/caller.h"

namespace tavro {

// The rows of a table and, for each column that the person sees, its nulls, distinct values, extremes and most frequent
// values, as the person reads them. `unavailable` lists the columns that could not be looked at,
// or not within the time, and why.
Json table_profile(const Caller& caller, const std::string& table, std::chrono::seconds time = db::kQueryTime);

}  // namespace tavro
