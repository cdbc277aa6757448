/*
 * Holds what the tools share: the audit entry of a call, the lookup of the connection that its
 * arguments mean, and the joining of all groups of rows into one list.
 */
#include "mcp/tool.h"

#include <algorithm>
#include <iterator>

#include "connections/connections.h"

namespace tavro {

void audit_call(const ToolCall& call, bool succeeded, std::string_view summary) {
    // A tool that only reads must not wait for the writer.
    const auto audit = call.tool.is(Tool::read_only) ? record_audit_of_read : record_audit;
    audit(call.caller.store, call.caller.person.email, call.tool.name, succeeded ? "ok" : "refused", summary);
}

std::string connection_argument(const ToolCall& call) {
    // The reader is a temporary that lives until the lookup has returned.
    return resolve_connection(*store_reader(call.caller.store), call.args.text("connector"),
                              call.args.text("connection"));
}

std::vector<Tool> all_tools() {
    std::vector<Tool> tools;
    for (const auto group :
         {workspace_tools, definition_tools, file_tools, connector_tools, connection_tools, run_tools, job_tools,
          writeback_tools, site_learn_tools, builder_tools, package_tools, extension_tools, policy_tools}) {
        // The order of the groups does not reach agents, since `ToolCatalog` arranges the rows by
        // their descriptions.
        std::ranges::move(group(), std::back_inserter(tools));
    }
    return tools;
}

}  // namespace tavro
