#include "mcp/job_tools.h"
#include "mcp/tool_table.h"

namespace tavro {

std::vector<Tool> connector_tools() {
    using enum Tool::Trait;
    return {
        {"connector_detach", destructive | recheck_policies, "Detach connector"},
        {"connector_scaffold", read_only | app_only, "Scaffold connector"},
        {"connector_define", destructive | app_only | recheck_policies, "Define connector"},
        {"connector_list", read_only, "List connector", "read"},
        {"connector_authenticate", read_only, "Connector sign-in status", "read"},
        {"connector_test", read_only | app_only, "Test connector"},
        {"connector_run", destructive | open_world, "Run connector"},
        {"connection_check", read_only, "Check a connection is signed in", "read"},
        {"connection_list", read_only, "List connections"},
        {"connector_get", read_only, "Get connector"},
        {"connector_call", read_only | open_world | app_only, "Call connector"},
        {"connector_run_list", read_only, "List connector run"},
        {"connector_stream_set", destructive | app_only | recheck_policies, "Set connector stream"},
        {"connector_stream_remove", destructive | app_only | recheck_policies, "Remove connector stream"},
        {"connector_schedule_status", read_only, "Connector schedule status"},
        {"connector_schedule_request_enable", none, "Connector schedule request enable"},
        {"job_status", read_only, "Job status", "", job_status},
        {"job_cancel", destructive, "Cancel a job", "", job_cancel},
        {"connector_mcp_tools", read_only | open_world, "Connector mcp tools"},
    };
}

}  // namespace tavro
