#include "mcp/tool_table.h"

namespace tavro {

std::vector<Tool> workspace_tools() {
    using enum Tool::Trait;
    return {
        {"workspace_describe", read_only | audit_policy, "Describe the workspace"},
        {"sql_query", read_only | audit_policy, "SQL query"},
        {"sql_execute", destructive, "SQL write"},
        {"table_define", none, "Define table"},
        {"table_seal", recheck_policies, "Seal table"},
        {"table_describe", read_only | audit_policy, "Describe table"},
        {"table_upsert", destructive, "Upsert table"},
        {"table_history", read_only | audit_policy, "History table"},
        {"table_drop", destructive, "Drop table"},
        {"table_profile", read_only | audit_policy, "Profile table"},
        {"workspace_guide", read_only, "Workspace guide"},
        {"workspace_health", read_only, "Workspace health"},
        {"workspace_changelog", read_only, "What changed"},
        {"feedback_send", none, "Send feedback", "read"},
    };
}

}  // namespace tavro
