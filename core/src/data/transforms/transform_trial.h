#pragma once

#include <optional>
#include <stop_token>
#include <string>

#include "base/json.h"
#include "base/memory_shares.h"
#include "policy/caller.h"

// Tries the code of a transform on values, so that nobody is asked to approve what never ran.
namespace tavro {

// The arguments of the tools that test a transform, as the agent gave them.
struct TrialRequest {
    Json samples = Json::array();
    std::optional<std::string> table;
    std::optional<std::string> column;
    Json arguments = Json::array();  // whole numbers, given after the value
    Json expect = Json::array();     // [{"input": .., "output": ..}]
};

// Gives {"passed": .., "problems": [..], "values": [{"from": .., "input": .., "output": ..}, ..]}. Refuses a request
// that gives no value to try. `stop` is the server's, and so is `memory`, of which the caller has a share.
Json try_transform(const Caller& caller, const std::string& code, const TrialRequest& request,
                   const std::stop_token& stop, MemoryShares* memory);

// The report as others will see it: without the values that were read from a table, and with the table and its newest
// change, for `readable_report`.
Json report_to_keep(db::Connection& db, Json report, const TrialRequest& request);

// A kept report as this caller reads it. What the code made of a table's values is for those who see that table whole.
Json readable_report(db::Connection& db, const Sight& sight, Json report);

}  // namespace tavro
