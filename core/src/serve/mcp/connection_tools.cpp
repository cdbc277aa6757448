#include "mcp/connection_tools.h"

#include "connectors/connection_status.h"
#include "connectors/connections.h"
#include "connectors/whole_sight.h"
#include "provider/connection_check.h"
#include "provider/mcp_tools.h"
#include "provider/single_call.h"
#include "state/server_state.h"

namespace tavro {

std::string connection_argument(const ToolCall& call) {
    return resolve_connection(*store_reader(call.store), call.args.text("connector"), call.args.text("connection"));
}

Json connector_authenticate_tool(ToolCall& call) {
    return connector_authenticate(call.server.providers.connectors, call.store, call.args.text("connector"));
}

Json connection_list_tool(ToolCall& call) {
    return connection_list(call.server.providers.connectors.tokens, call.store, call.person,
                           call.args.maybe_text("connector"));
}

Json connection_check_tool(ToolCall& call) {
    const auto snapshot = read_connection(call.store, call.args.text("connector"), connection_argument(call));
    const bool sees_account = sees_connector_whole(Sight(call.store, call.person), snapshot.connector);
    Json answer = connection_check(call.server.providers, call.store, snapshot, call.server.stop.token());
    if (!sees_account) answer["account"] = nullptr;
    return answer;
}

Json connector_call_tool(ToolCall& call) {
    const SingleCall request{.connector = call.args.text("connector"),
                             .connection = connection_argument(call),
                             .method = call.args.maybe_text("method").value_or("GET"),
                             .path = call.args.text("path"),
                             .query = call.args.json("query"),
                             .body = call.args.json("body")};
    return connector_call(call.server.providers, call.store, call.person, request, call.server.stop.token());
}

Json connector_mcp_tools_tool(ToolCall& call) {
    return connector_mcp_tools(call.server.providers, call.store, call.person, call.args.text("connector"),
                               connection_argument(call), call.server.stop.token());
}

}  // namespace tavro
