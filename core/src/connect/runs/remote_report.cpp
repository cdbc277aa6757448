#include "runs/remote_report.h"

#include <spdlog/spdlog.h>

#include "provider/mcp_calls.h"
#include "remote_mcp/state.h"
#include "remote_mcp/status_texts.h"

namespace tavro {

namespace {

// Absent when there is nothing to compare the tools with, or they cannot be read.
std::optional<Json> tools_to_compare(ProviderCallContext& context) try {
    const auto& key = context.net_key;
    if (!McpState(*store_reader(context.store), key.connector, key.connection).has_snapshot()) return std::nullopt;
    return connector_mcp_list(context);
} catch (const Error& error) {
    spdlog::debug("the tools of {} are not compared: {}", context.net_key.connector, error.what());
    return std::nullopt;
}

// The drift stands right after `untrusted`, before the remarks that end a run's answer.
void add_drift(Json& answer, const Json& drift) {
    Json ordered;
    for (const auto& [name, value] : answer.items()) {
        ordered[name] = std::move(value);
        if (name == "untrusted") ordered["mcp_tool_drift"] = drift;
    }
    answer = std::move(ordered);
}

void record_outcome(ProviderCallContext& context, McpState& state, JsonView answer) {
    const auto status = answer.text("status"), error = answer.text("error");
    if (status == "ok" || status == "partial") {
        state.apply(McpEvent::ok);
    } else if (tells_of_no_answer(error)) {
        state.apply(McpEvent::failed);
    } else if (tells_of_refused_credentials(error)) {
        forget_cached_token(context);
    }
}

}  // namespace

void report_remote_run(ProviderCallContext& context, Json& answer) {
    const auto& snapshot = context.snapshot;
    const bool from_window = snapshot.auth().text("kind") == "mcp_oauth";
    const auto tools = tools_to_compare(context);
    if (!tools && !from_window) return;

    update_mcp_state(context.store, snapshot, [&](McpState& state) {
        const Json drift = tools ? state.drift_of(*tools) : Json();
        if (!drift.is_null()) add_drift(answer, drift);
        if (tools) state.save_drift(drift);
        if (!from_window) return;
        record_outcome(context, state, answer);
        if (!drift.is_null()) state.apply(McpEvent::tools_changed, drift);
        const Json record = state.record();
        if (auto sentence = mcp_state_sentence(mcp_server_label(snapshot.connector.name, snapshot.spec()), record))
            answer["connection"] = std::move(*sentence);
    });
}

}  // namespace tavro
