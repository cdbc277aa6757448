#include "api/policies.h"

#include "api/decision.h"
#include "api/people.h"
#include "base/text.h"
#include "govern/approvals.h"
#include "govern/policy_pages.h"

namespace tavro::api {

Answer policies(RouteCall& call) {
    Json page = policy_pending_requests(*call.store);
    page["policies"] = policy_list(administrator(*call.store))["policies"];
    if (call.reader(*call.store).sees_everything()) return page;
    // The tasks and the reasons name tables and columns, hidden ones too.
    page["tasks"] = Json::array();
    for (auto& policy : page["policies"]) policy["broken_reason"] = nullptr;
    return page;
}

// The specification names hidden tables and columns too.
Answer policy_review(RouteCall& call) {
    require_unbound(call.reader(*call.store));
    return policy_show(*call.store, call.path[0], parse_integer(call.query("version")));
}

Answer policy_decision(RouteCall& call) {
    const bool approve = call.path[1] == "approve";
    return decision(call, approve ? "console_policy_approve" : "console_policy_reject", [&](const auto& by) {
        require_unbound(call.reader(*call.store));
        return policy_decide(*call.store, {.policy = call.path[0],
                                           .version = call.body.id("version"),
                                           .token = call.body.text("token"),
                                           .approve = approve,
                                           .actor = by});
    });
}

}  // namespace tavro::api
