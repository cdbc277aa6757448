#include "mcp/package_tools.h"

#include "package/packages.h"
#include "state/server_state.h"

namespace tavro::package_tools {

namespace {

ConnectorRegistry registry_of(ServerState& server) { return {server.http, server.stop.token()}; }

}  // namespace

Json publish_request(ToolCall& call) {
    return connector_publish_request(registry_of(call.server), call.store, call.person, call.args.text("connector"));
}

Json install(ToolCall& call) {
    const auto& args = call.args;
    return connector_install(registry_of(call.server), call.server.providers.connectors, call.store, call.person,
                             {args.text("site"), args.text("author"), args.maybe_count("version")}, args.text("name"));
}

}  // namespace tavro::package_tools
