/*
 * Turns policy requests into calls on the policy pages and approvals. Listing and showing run as
 * the caller, while a verdict runs as the person that `decision` hands to the callback.
 */
#include "api/policies.h"

#include "api/decision.h"
#include "base/text.h"
#include "govern/approvals.h"
#include "govern/policy_pages.h"

namespace tavro::api {

Answer policies(WorkspaceCall& call) { return policy_overview(call.caller); }

Answer policy_review(WorkspaceCall& call) {
    return policy_show(call.caller, call.path[0], parse_integer(call.query("version")));
}

Answer policy_decision(WorkspaceCall& call) {
    // Only the exact word "approve" approves; whatever else stands in the second segment takes the
    // rejecting path.
    const bool approve = call.path[1] == "approve";
    return decision(call, approve ? "console_policy_approve" : "console_policy_reject", [&](const Caller& decider) {
        return policy_decide(decider, {.policy = call.path[0],
                                       .version = call.body.id("version"),
                                       .token = call.body.text("token"),
                                       .approve = approve});
    });
}

}  // namespace tavro::api
