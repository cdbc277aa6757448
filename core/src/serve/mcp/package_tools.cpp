/*
 * Hands the arguments of a call to the two operations on the public store of connectors, each with
 * a registry client of its own.
 */
#include "mcp/tool.h"
#include "package/packages.h"
#include "state/server_state.h"

namespace tavro {

namespace {

ConnectorRegistry registry_of(const ToolCall& call) {
    // Made anew for each call, since it carries that call's stop token.
    return {call.server.http, call.server.settings.connector_registry, call.cancel};
}

Json publish_request(ToolCall& call) {
    return connector_publish_request(registry_of(call), call.caller, call.args.text("connector"));
}

Json install(ToolCall& call) {
    const auto& args = call.args;
    // The version is optional here, so an absent one stays apart from any number.
    return connector_install(registry_of(call), call.server.providers.connectors, call.caller,
                             {args.text("site"), args.text("author"), args.maybe_count("version")}, args.text("name"));
}

}  // namespace

std::vector<Tool> package_tools() {
    using enum Tool::Trait;
    return {
        {"connector_publish_request", open_world, "Ask a person to publish a connector", "schema", publish_request},
        {"connector_install", destructive | open_world, "Install a connector from the public store", "schema", install},
    };
}

}  // namespace tavro
