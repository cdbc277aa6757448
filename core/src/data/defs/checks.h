#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "db/connection.h"
#include "defs/visible_definitions.h"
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

// Takes a check away. The results of its runs stay, and say nothing of a later check of that name. Needs `schema` and
// `destructive`.
Json check_remove(const Caller& caller, const std::string& name);

// Runs the named checks, or all of them, as the person. What they find counts for the health of the workspace unless
// something of what the check reads is kept from the person.
Json check_run(const Caller& caller, std::span<const std::string> names);

// A check, and what its last run over all that it reads found.
struct CheckState {
    std::string name;
    Json table, severity, description;
    struct Result {
        bool ok;
        Json violations, at;
        std::vector<std::string> changed_since;  // tables and views that the run read
        std::optional<std::string> behind;       // what is said of the persisted views among them
    };
    // Absent also where the caller may not know it.
    std::optional<Result> result;
    // False for a caller who is told no results.
    bool never_ran;
};
// The checks that the caller may know, by name. The stored results come from runs by people who may see more, and
// anybody may have written the check, so its result would answer their questions about rows and columns that are kept
// from them. Of a table that they see in part they do not learn when it changed.
std::vector<CheckState> check_states(db::Connection& db, const Sight& sight, VisibleDefinitions& visible);

// For a check that gets another SQL, within the caller's transaction: what the earlier one found says nothing of it.
void outdate_check_results(db::Connection& writer, std::string_view check);

}  // namespace tavro
