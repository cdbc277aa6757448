/*
 * Joins the rows of all subjects into one list, calling the function of each group in turn.
 */
#include "mcp/tool_table.h"

#include <iterator>

namespace tavro {

std::vector<Tool> all_tools() {
    std::vector<Tool> tools;
    for (const auto group :
         {workspace_tools, definition_tools, file_tools, connector_tools, connection_tools, run_tools, job_tools,
          writeback_tools, site_learn_tools, builder_tools, package_tools, extension_tools, policy_tools}) {
        // Each group returns a fresh vector, so its rows can be moved out.
        std::ranges::move(group(), std::back_inserter(tools));
    }
    return tools;
}

}  // namespace tavro
