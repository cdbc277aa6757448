#include "mcp/package_tools.h"
#include "mcp/tool_table.h"

namespace tavro {

std::vector<Tool> builder_tools() {
    using enum Tool::Trait;
    return {
        {"connector_publish_request", open_world, "Ask a person to publish a connector", "",
         package_tools::publish_request},
        {"connector_install", destructive | open_world | recheck_policies, "Install a connector from the public store",
         "", package_tools::install},
        {"connector_builder_open", open_world | opens_builder, "Open the connector builder"},
        {"connector_builder_step", none, "Report a result and get the next task"},
        {"connector_builder_app", app_only, "Connector builder screen"},
    };
}

}  // namespace tavro
