#pragma once

#include <span>
#include <string>

#include "base/json.h"
#include "policy/caller.h"
#include "policy/sight.h"

// Rules of data quality: each is a SELECT of the rows that break it.
namespace tavro {

struct CheckRequest {
    std::string name;
    std::string table;  // what the check is about, for people
    std::string sql;
    std::string severity = "error";  // "error", "warning" or "info"
    std::string description;
};
// Runs the check once as the person, then saves it.
Json check_define(const Caller& caller, const CheckRequest& check);

// Runs the named checks, or all of them, as the person. Results count for the health of the workspace when the person
// sees all of its data.
Json check_run(const Caller& caller, std::span<const std::string> names);

// Whether the caller may know how a check ended. The stored results come from runs by people who see everything, and
// anybody may have written the check, so its result would answer their questions about rows and columns that are kept
// from them. `columns_read` is what the result was stored with.
bool may_know_result(const Sight& sight, std::string_view columns_read);

}  // namespace tavro
