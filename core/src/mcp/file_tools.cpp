#include "mcp/tool_table.h"

namespace tavro {

std::vector<Tool> file_tools() {
    using enum Tool::Trait;
    return {
        {"file_upload_request", none, "Request file upload"},
        {"file_put", none, "Put file"},
        {"file_list", read_only, "List file"},
        {"file_profile", read_only | audit_policy, "Profile file"},
        {"import_run", destructive, "Run import"},
        {"import_recipe_save", destructive, "Save import recipe"},
        {"import_recipe_get", read_only, "Get import recipe"},
        {"import_list", read_only, "List import"},
    };
}

}  // namespace tavro
