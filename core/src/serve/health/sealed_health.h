#pragma once

#include "base/json.h"
#include "db/connection.h"

namespace tavro {

// How the tables of connector streams stand: which are not sealed yet, which no clean sync has seen for two schedule
// periods, which are archives, and what misses a source since a purge.
Json sealed_tables_health(db::Connection& db);

}  // namespace tavro
