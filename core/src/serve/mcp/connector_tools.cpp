#include "connectors/definition_changes.h"
#include "connectors/detach.h"
#include "connectors/listings.h"
#include "definitions/templates.h"
#include "definitions/validation.h"
#include "mcp/tool.h"
#include "state/server_state.h"

namespace tavro {
namespace {

Json define_connector(ToolCall& call) {
    const auto& args = call.args;
    refuse_mcp_oauth({args.text("name"), args.json("spec")});
    return connector_define(call.server.providers.connectors, call.caller, args.text("name"), args.json("spec"),
                            args.text("description"), call.cancel);
}

Json set_stream(ToolCall& call) {
    return connector_stream_set(call.server.providers.connectors, call.caller, call.args.text("connector"),
                                call.args.json("stream"), call.cancel);
}

Json remove_stream(ToolCall& call) {
    return connector_stream_remove(call.server.providers.connectors, call.caller, call.args.text("connector"),
                                   call.args.text("stream"), call.cancel);
}

Json detach_connector(ToolCall& call) {
    return connector_detach(call.server.providers.connectors, call.caller,
                            {.connector = call.args.text("connector"),
                             .mode = call.args.text("mode"),
                             .remove = call.args.flag("remove"),
                             .confirm = call.args.flag("confirm")});
}

}  // namespace

std::vector<Tool> connector_tools() {
    using enum Tool::Trait;
    return {
        {"connector_detach", destructive, "Detach connector", "schema", detach_connector},
        {"connector_scaffold", read_only | app_only, "Scaffold connector", "schema",
         [](ToolCall& call) { return connector_scaffold(call.caller.person, call.args.text("template")); }},
        {"connector_define", destructive | app_only | self_audited, "Define connector", "schema", define_connector,
         "name"},
        {"connector_list", read_only, "List connector", "read",
         [](ToolCall& call) { return connector_list(call.caller); }},
        {"connector_get", read_only, "Get connector", "read",
         [](ToolCall& call) { return connector_get(call.caller, call.args.text("name")); }},
        {"connector_stream_set", destructive | app_only, "Set connector stream", "schema", set_stream},
        {"connector_stream_remove", destructive | app_only, "Remove connector stream", "schema", remove_stream},
    };
}

}  // namespace tavro
