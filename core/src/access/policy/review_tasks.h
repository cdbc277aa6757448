#pragma once

#include "base/json.h"
#include "db/connection.h"

namespace tavro {

// What a person must look at because a change of the workspace touched an access policy, oldest first.
Json open_review_tasks(db::Connection& db);
std::int64_t count_review_tasks(db::Connection& db);

}  // namespace tavro
