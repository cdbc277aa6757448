#include "mcp/tool.h"
#include "state/server_state.h"
#include "writeback/enabling.h"
#include "writeback/outbox_tools.h"
#include "writeback/status.h"

namespace tavro {
namespace {

constexpr std::int64_t kMostListedEntries = 200;

Json request_enable(ToolCall& call) {
    return connector_write_request_enable(call.server.providers, call.caller,
                                          {call.args.text("connector"), call.args.text("stream")},
                                          call.args.json("sample"), call.cancel);
}

Json write_status(ToolCall& call) { return connector_write_status(call.caller, call.args.maybe_text("connector")); }

Json list_entries(ToolCall& call) {
    return outbox_list(call.caller, {.table = call.args.maybe_text("table"),
                                     .status = call.args.maybe_text("status"),
                                     .limit = call.args.count("limit", 0, kMostListedEntries)});
}

}  // namespace

std::vector<Tool> writeback_tools() {
    using enum Tool::Trait;
    return {
        {"connector_write_request_enable", open_world, "Connector write request enable", "write", request_enable},
        {"connector_write_status", read_only, "Connector write status", "read", write_status},
        {"outbox_list", read_only | audit_policy, "List outbox", "read", list_entries},
        {"outbox_retry", destructive | open_world, "Outbox retry", "push",
         [](ToolCall& call) { return outbox_retry(call.caller, call.args.id("outbox_id")); }},
        {"outbox_cancel", destructive, "Outbox cancel", "push",
         [](ToolCall& call) { return outbox_cancel(call.caller, call.args.id("outbox_id")); }},
    };
}

}  // namespace tavro
