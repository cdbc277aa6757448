#include "api/handlers.h"

#include <chrono>

#include "base/text.h"
#include "connections/schedules.h"
#include "govern/approvals.h"
#include "govern/policy_pages.h"
#include "net/answers.h"
#include "runs/run_jobs.h"
#include "transforms/packs.h"
#include "transforms/transforms.h"
#include "writeback/enabling.h"
#include "writeback/outbox_tools.h"

namespace tavro::api {

namespace {

// Under whose name a decision is recorded: the person whom the guard knows, or, with the administration token, the one
// whom the body names.
Caller decider(const WorkspaceCall& call) {
    if (!call.by_administrator) return call.caller;
    const auto by = call.body.text("by");
    return Caller::administrator(call.caller.store, by.empty() ? "administrator" : by);
}

// What a person decides in the console. The decision is reported as a call of the tool, refused or not.
Answer decision(WorkspaceCall& call, std::string_view tool, const std::function<Json(const Caller& decider)>& decide) {
    const auto start = std::chrono::steady_clock::now();
    const auto report = [&](std::string_view outcome) {
        const auto duration = std::chrono::steady_clock::now() - start;
        call.server.telemetry.tool_called(
            tool, outcome, std::chrono::duration_cast<std::chrono::milliseconds>(duration), "console action");
    };
    try {
        Json answer = decide(decider(call));
        report("ok");
        return answer;
    } catch (...) {
        report("refused");
        throw;
    }
}

}  // namespace

Answer policy_review(WorkspaceCall& call) {
    return policy_show(call.caller, call.path[0], parse_integer(call.query("version")));
}

Answer policy_decision(WorkspaceCall& call) {
    const bool approve = call.path[1] == "approve";
    return decision(call, approve ? "console_policy_approve" : "console_policy_reject", [&](const Caller& decider) {
        return policy_decide(decider, {.policy = call.path[0],
                                       .version = call.body.id("version"),
                                       .token = call.body.text("token"),
                                       .approve = approve});
    });
}

Answer schedule_switch(WorkspaceCall& call) try {
    Json answer = schedule_set(decider(call), {.connector = call.path[0],
                                               .stream = call.path[1],
                                               .enable = call.body.flag("enabled"),
                                               .version = call.body.json("version")});
    run_due_schedules(call.server.run_services(), call.caller.store);
    return answer;
} catch (const NotTried& error) {
    return net::json_answer({{"error", error.what()}, {"needs_trial", true}}, 400);
}

Answer pack_switch(WorkspaceCall& call) {
    const bool enabled = call.body.flag("enabled");
    return decision(call, enabled ? "console_extension_enable" : "console_extension_pause", [&](const Caller& decider) {
        return pack_set(decider, call.path[0], enabled, call.body.texts("hooks"));
    });
}

Answer transform_switch(WorkspaceCall& call) {
    const bool enabled = call.body.flag("enabled");
    return decision(call, enabled ? "console_transform_enable" : "console_transform_pause", [&](const Caller& decider) {
        return transform_set(decider, call.path[0], enabled, call.body.maybe_text("hash"));
    });
}

Answer writeback_switch(WorkspaceCall& call) {
    const bool enable = call.body.flag("enabled");
    return decision(call, enable ? "console_writeback_enable" : "console_writeback_pause", [&](const Caller& decider) {
        return writeback_set(
            decider, {.key = {call.path[0], call.path[1]}, .enable = enable, .hash = call.body.maybe_text("hash")});
    });
}

Answer outbox_action(WorkspaceCall& call) {
    return decision(call, "console_outbox_resolve", [&](const Caller& decider) {
        return outbox_resolve(decider, parse_integer(call.path[0]).value(), call.path[1]);
    });
}

Answer outbox_decision(WorkspaceCall& call) {
    return decision(call, "console_outbox_decide", [&](const Caller& decider) {
        return decide_changes(decider, call.body.text("connector"), call.body.text("connection"),
                              call.body.text("action"));
    });
}

}  // namespace tavro::api
