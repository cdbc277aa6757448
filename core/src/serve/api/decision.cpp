#include "api/decision.h"

#include <chrono>

namespace tavro::api {

std::string decided_by(const RouteCall& call) {
    if (!call.requester.administrator()) return call.requester.actor();
    const auto by = call.body.text("by");
    return by.empty() ? "administrator" : by;
}

Answer decision(RouteCall& call, std::string_view tool, const std::function<Json(const std::string& by)>& decide) {
    const auto start = std::chrono::steady_clock::now();
    const auto report = [&](std::string_view outcome) {
        const auto duration = std::chrono::steady_clock::now() - start;
        call.server.telemetry.tool_called(
            tool, outcome, std::chrono::duration_cast<std::chrono::milliseconds>(duration), "console action");
    };
    try {
        Json answer = decide(decided_by(call));
        report("ok");
        return answer;
    } catch (...) {
        report("refused");
        throw;
    }
}

}  // namespace tavro::api
