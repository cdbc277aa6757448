#include "mcp/tool_table.h"

namespace tavro {

std::vector<Tool> writeback_tools() {
    using enum Tool::Trait;
    return {
        {"connector_write_request_enable", open_world, "Connector write request enable"},
        {"connector_write_status", read_only, "Connector write status"},
        {"outbox_list", read_only | audit_policy, "List outbox"},
        {"outbox_retry", destructive | open_world, "Outbox retry"},
        {"outbox_cancel", destructive, "Outbox cancel"},
    };
}

}  // namespace tavro
