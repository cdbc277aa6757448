#include "api/policies.h"

#include "api/people.h"
#include "base/text.h"
#include "govern/approvals.h"
#include "govern/policy_pages.h"

namespace tavro::api {

namespace {

using SteadyClock = std::chrono::steady_clock;

// A whole number that fits; anything else is no version of any policy.
std::int64_t version_of(const Json& body) {
    const auto version = body.is_object() && body.contains("version") ? body["version"] : Json(nullptr);
    const bool too_large = version.is_number_unsigned() && version.get<std::uint64_t>() > INT64_MAX;
    return version.is_number_integer() && !too_large ? version.get<std::int64_t>() : -1;
}

// A person is known by their sign-in; the administration token stands for whoever the body names.
std::string decider(const RouteCall& call) {
    if (call.caller.person) return *call.caller.person;
    const auto by = call.text("by");
    return by.empty() ? "administrator" : by;
}

PolicyDecision decision_of(const RouteCall& call) {
    return {.policy = call.path[0],
            .version = version_of(call.body),
            .token = call.text("token"),
            .approve = call.path[1] == "approve",
            .actor = decider(call)};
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
    const auto decision = decision_of(call);
    const auto start = SteadyClock::now();
    const auto report = [&](std::string_view outcome) {
        call.server.telemetry.tool_called(
            decision.approve ? "console_policy_approve" : "console_policy_reject", outcome,
            std::chrono::duration_cast<std::chrono::milliseconds>(SteadyClock::now() - start), "console action");
    };
    try {
        Json answer = policy_decide(*call.store, decision);
        report("ok");
        return answer;
    } catch (...) {
        report("refused");
        throw;
    }
}

}  // namespace tavro::api
