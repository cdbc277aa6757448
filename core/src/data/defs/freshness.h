#pragma once

#include <string>

#include "base/json.h"
#include "policy/caller.h"

namespace tavro {

// How fresh the tables and persisted views are that the SQL reads, those inside its views included: {data_as_of,
// age_hours, sources: {name: time of its last change}}. A persisted view is as fresh as its last refresh; a caller whom
// a policy binds gets it computed anew, as fresh as its own sources. The SQL must be one that the caller may run.
// Of a table that the caller sees in part only such changes count as its history shows them.
Json freshness(const Caller& caller, const std::string& sql);

}  // namespace tavro
