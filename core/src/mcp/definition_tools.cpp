/*
 * Lists the tools for stored questions, views and checks, each with its name, traits and title.
 * Traits combine with a bar.
 */
#include "mcp/tool_table.h"

namespace tavro {

std::vector<Tool> definition_tools() {
    using enum Tool::Trait;
    // Defining or dropping a view carries recheck_policies as well as destructive; refreshing one
    // is only destructive.
    return {
        {"question_define", destructive, "Define question"},
        {"question_run", read_only | audit_policy, "Run question"},
        {"question_record", audit_policy, "Record question"},
        {"question_list", read_only, "List question"},
        {"question_history", read_only, "History question"},
        {"question_drop", destructive, "Drop question"},
        {"view_define", destructive | recheck_policies, "Define view"},
        {"view_refresh", destructive, "Refresh view"},
        {"view_drop", destructive | recheck_policies, "Drop view"},
        {"check_define", destructive, "Define check"},
        {"check_run", audit_policy, "Run check"},
    };
}

}  // namespace tavro
