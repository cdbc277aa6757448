#pragma once

#include <optional>
#include <stop_token>
#include <string>

#include "base/json.h"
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
// that gives no value to try. `stop` is the server's.
Json try_transform(const Caller& caller, const std::string& code, const TrialRequest& request,
                   const std::stop_token& stop);

// The report without the values that were read from a table: others will see it.
Json report_to_keep(Json report);

}  // namespace tavro
