/*
 * Lists the tools around access policies and teams. Those that propose, test or request something
 * have no trait, and those that list or explain are read_only. The team list gets the person who
 * asks.
 */
#include "govern/teams.h"
#include "mcp/tool_table.h"

namespace tavro {

std::vector<Tool> policy_tools() {
    using enum Tool::Trait;
    return {
        {"policy_propose", none, "Propose an access policy"},
        {"policy_test", none, "Test an access policy"},
        {"policy_request_activation", none, "Request the activation of a policy"},
        {"policy_retire", none, "Request the retirement of a policy"},
        {"policy_list", read_only, "List access policies"},
        {"policy_explain", read_only, "Explain what a person or team sees"},
        {"team_list", read_only, "List teams", "",
         [](ToolCall& call) { return team_list(call.store, call.person); }},
    };
}

}  // namespace tavro
