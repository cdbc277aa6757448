#include "api/decision.h"

#include <chrono>

namespace tavro::api {

Caller decider(const WorkspaceCall& call) {
    if (!call.by_administrator) return call.caller;
    const auto by = call.body.text("by");
    return Caller::administrator(call.caller.store, by.empty() ? "administrator" : by);
}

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

}  // namespace tavro::api
