#pragma once

#include <string>

#include "base/json.h"
#include "db/connection.h"
#include "policy/sight.h"

namespace tavro {

// How fresh the tables and persisted views are that the SQL reads, those inside its views included: {data_as_of,
// age_hours, sources: {name: time of its last change}}. A persisted view is as fresh as its last refresh; a caller whom
// a policy binds gets it computed anew, as fresh as its own sources. The SQL must be one that the caller may run.
Json freshness(db::Connection& db, const Sight& sight, const std::string& sql);

}  // namespace tavro
