#include "api/policies.h"

#include "api/decision.h"
#include "api/people.h"
#include "base/text.h"
#include "govern/approvals.h"
#include "govern/policy_pages.h"

namespace tavro::api {

namespace {

// A whole number that fits; anything else is no version of any policy.
std::int64_t version_of(const Json& body) {
    const auto version = body.is_object() && body.contains("version") ? body["version"] : Json(nullptr);
    const bool too_large = version.is_number_unsigned() && version.get<std::uint64_t>() > INT64_MAX;
    return version.is_number_integer() && !too_large ? version.get<std::int64_t>() : -1;
}

}  // namespace

Answer policies(RouteCall& call) {
    Json page = policy_pending_requests(*call.store);
    page["policies"] = policy_list(*call.store, administrator())["policies"];
    return page;
}

Answer policy_review(RouteCall& call) {
    return policy_show(*call.store, call.path[0], parse_integer(call.query("version")));
}

Answer policy_decision(RouteCall& call) {
    const bool approve = call.path[1] == "approve";
    return decision(call, approve ? "console_policy_approve" : "console_policy_reject", [&](const auto& by) {
        return policy_decide(*call.store, {.policy = call.path[0],
                                           .version = version_of(call.body),
                                           .token = call.text("token"),
                                           .approve = approve,
                                           .actor = by});
    });
}

}  // namespace tavro::api
