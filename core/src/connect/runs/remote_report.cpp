#include "runs/remote_report.h"

#include <spdlog/spdlog.h>

#include "provider/mcp_calls.h"
#include "remote_mcp/state.h"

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

}  // namespace

void report_remote_run(ProviderCallContext& context, RunResult& result) {
    const auto& snapshot = context.snapshot;
    const bool from_window = sign_in_kind(snapshot.spec()) == SignInKind::mcp_oauth;
    const bool has_read = result.status == RunStatus::ok || result.status == RunStatus::partial;
    // This is read before the tools are listed, because that asks the server once more.
    const bool unanswered = context.last_call == LastCall::unanswered;
    const auto tools = tools_to_compare(context);
    if (!tools && !from_window) return;

    const auto label = mcp_server_label(*store_reader(context.store), snapshot.connector.name, snapshot.spec());
    update_mcp_state(context.store, snapshot, [&](McpState& state) {
        if (tools) {
            result.tool_drift = state.drift_of(*tools);
            state.save_drift(result.tool_drift);
        }
        if (!from_window) return;
        if (has_read) {
            state.apply(McpEvent::ok);
        } else if (unanswered) {
            state.apply(McpEvent::failed);
        }
        if (!result.tool_drift.is_null()) state.apply(McpEvent::tools_changed, result.tool_drift);
        const Json record = state.record();
        result.server_sentence = mcp_state_sentence(label, record);
    });
}

}  // namespace tavro
