#include "builder/builder.h"
#include "mcp/arguments.h"
#include "mcp/tool.h"
#include "mcp/tool_catalog.h"
#include "state/server_state.h"

namespace tavro {

namespace {

Handler in_builder(Json (*operation)(const BuilderCall&, JsonView)) {
    return [operation](ToolCall& call) {
        auto& server = call.server;
        const auto check = [&catalog = call.catalog](std::string_view tool, Json& arguments) {
            check_arguments(catalog.properties(*catalog.find(tool)), arguments);
        };
        return operation({.caller = call.caller,
                          .signal = server.builder_signal,
                          .runs = server.run_services(),
                          .hub = server.hub,
                          .icons = server.site_icons,
                          .stop = call.cancel,
                          .why_required = server.why_required(),
                          .wait = server.settings.builder_wait,
                          .home = server.settings.home,
                          .open = server.settings.open,
                          .companion = server.settings.companion,
                          .check_arguments = check},
                         call.args);
    };
}

}  // namespace

std::vector<Tool> builder_tools() {
    using enum Tool::Trait;
    return {
        {"connector_builder_open", open_world | opens_builder, "Open the connector builder", "schema",
         in_builder(builder_open)},
        {"connector_builder_step", waits, "Report a result and get the next task", "schema", in_builder(builder_step)},
        {"connector_builder_app", app_only, "Connector builder screen", "schema", in_builder(builder_app)},
    };
}

}  // namespace tavro
