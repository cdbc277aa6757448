#include "connectors/connection_status.h"
#include "mcp/tool.h"
#include "provider/connection_check.h"
#include "provider/mcp_tools.h"
#include "provider/single_call.h"
#include "state/server_state.h"

namespace tavro {

namespace {

Json sign_in_status(ToolCall& call) {
    return connector_authenticate(call.server.providers.connectors, call.caller, call.args.text("connector"));
}

Json list_connections(ToolCall& call) {
    return connection_list(call.server.providers.connectors.tokens, call.caller, call.args.maybe_text("connector"));
}

Json check_connection(ToolCall& call) {
    return connection_check(call.server.providers, call.caller, call.args.text("connector"), connection_argument(call),
                            call.cancel);
}

Json call_provider(ToolCall& call) {
    const SingleCall request{.connector = call.args.text("connector"),
                             .connection = connection_argument(call),
                             .method = call.args.text("method"),
                             .path = call.args.text("path"),
                             .query = call.args.json("query"),
                             .body = call.args.json("body")};
    return connector_call(call.server.providers, call.caller, request, call.cancel);
}

Json list_remote_tools(ToolCall& call) {
    return connector_mcp_tools(call.server.providers, call.caller, call.args.text("connector"),
                               connection_argument(call), call.cancel);
}

}  // namespace

std::vector<Tool> connection_tools() {
    using enum Tool::Trait;
    return {
        {"connector_authenticate", read_only, "Connector sign-in status", "read", sign_in_status},
        {"connection_check", read_only | waits, "Check a connection is signed in", "read", check_connection},
        {"connection_list", read_only, "List connections", "read", list_connections},
        {"connector_call", read_only | open_world | app_only, "Call connector", "read", call_provider},
        {"connector_mcp_tools", read_only | open_world, "Connector mcp tools", "read", list_remote_tools},
    };
}

}  // namespace tavro
