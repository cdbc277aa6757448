#pragma once

#include <string>
#include <vector>

#include "base/json.h"
#include "db/connection.h"
#include "defs/visible_definitions.h"
#include "policy/sight.h"

// The part of the health report about the tables of connector streams. It holds only what the caller may know of.
namespace tavro {

struct StreamTableStates {
    Json not_sealed = Json::array();
    Json stale = Json::array();             // no clean run has seen them for two schedule periods
    Json detached = Json::array();          // kept as archives
    std::vector<std::string> unknown = {};  // sealed tables that cannot be read
};
StreamTableStates stream_table_states(db::Connection& db, const Sight& sight);

// The names of the views, checks and questions that cannot be computed because a table or view is gone, in order.
std::vector<std::string> objects_with_a_missing_source(db::Connection& db, VisibleDefinitions& visible);

}  // namespace tavro
