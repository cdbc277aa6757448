#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "base/json.h"
#include "db/connection.h"

namespace tavro {

// The access policies in force that do not hold, by name, with what their last check found (PolicyCheck).
struct BrokenPolicy {
    std::int64_t version = 0;
    std::string reason;
    bool operator==(const BrokenPolicy&) const = default;
};
std::map<std::string, BrokenPolicy> broken_policies(db::Connection& db);

// What a person must look at because a change of the workspace touched an access policy, oldest first.
Json open_review_tasks(db::Connection& db);
std::int64_t count_review_tasks(db::Connection& db);

}  // namespace tavro
