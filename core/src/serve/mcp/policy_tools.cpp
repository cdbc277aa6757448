/*
 * Table of the tools by which a person governs who sees what. Each handler only reads its
 * arguments and passes them, with the caller, to one operation whose answer it returns unchanged.
 * All rows ask for the same right, and the changes to a policy's state are made as requests.
 */
#include "govern/approvals.h"
#include "govern/drafts.h"
#include "govern/explanation.h"
#include "govern/policy_pages.h"
#include "govern/teams.h"
#include "mcp/tool.h"
#include "state/server_state.h"

namespace tavro {
namespace {

Json propose_policy(ToolCall& call) {
    const auto& args = call.args;
    // Four of the five are read as texts, so naming the fields keeps a swap of two from passing
    // unnoticed. `spec` is handed on as JSON.
    return policy_propose(call.caller, {.name = args.text("name"),
                                        .kind = args.text("kind"),
                                        .principal = args.text("principal"),
                                        .text = args.text("text"),
                                        .spec = args.json("spec")});
}

}  // namespace

std::vector<Tool> policy_tools() {
    using enum Tool::Trait;
    return {
        {"policy_propose", none, "Propose an access policy", "govern", propose_policy},
        {"policy_test", none, "Test an access policy", "govern",
         [](ToolCall& call) { return policy_test(call.caller, call.args.text("name")); }},
        {"policy_request_activation", none, "Request the activation of a policy", "govern",
         [](ToolCall& call) {
             // The public address goes along with the requests for activation and retirement
             // alone; the other operations in this table get nothing from the server.
             return policy_request_activation(call.caller, call.args.text("name"),
                                              call.server.settings.public_base_url);
         }},
        {"policy_retire", none, "Request the retirement of a policy", "govern",
         [](ToolCall& call) {
             return policy_request_retirement(call.caller, call.args.text("name"),
                                              call.server.settings.public_base_url);
         }},
        {"policy_list", read_only, "List access policies", "govern",
         [](ToolCall& call) { return policy_list(call.caller); }},
        {"policy_explain", read_only, "Explain what a person or team sees", "govern",
         [](ToolCall& call) { return policy_explain(call.caller, call.args.text("who"), call.args.text("client")); }},
        {"team_list", read_only, "List teams", "govern", [](ToolCall& call) { return team_list(call.caller); }},
    };
}

}  // namespace tavro
