/*
 * Lists the tools that bring files in, profile them and import them. The handlers hold no state:
 * each one unpacks its ToolCall and passes the store on, with the person where the function needs
 * one.
 */
#include "api/server_state.h"
#include "imports/files.h"
#include "mcp/tool_table.h"

namespace tavro {

std::vector<Tool> file_tools() {
    using enum Tool::Trait;
    return {
        {"file_upload_request", none, "Request file upload", "write",
         [](ToolCall& call) {
             // The base address comes from the server's state, not from the agent's arguments.
             return file_upload_request(call.store, call.person, call.args.text("name"), call.server.public_base_url);
         }},
        {"file_put", none, "Put file", "write",
         [](ToolCall& call) {
             return file_put(call.store, call.person, call.args.text("name"), call.args.text("text"));
         }},
        {"file_list", read_only, "List file", "read", [](ToolCall& call) { return file_list(call.store); }},
        {"file_profile", read_only | audit_policy, "Profile file", "",
         [](ToolCall& call) {
             // This overload starts from the store and a file name, unlike the one that describes
             // an already parsed CsvFile.
             return file_profile(call.store, call.person, call.args.text("file"), call.args.text("delimiter"));
         }},
        {"import_run", destructive, "Run import"},
        {"import_recipe_save", destructive, "Save import recipe"},
        {"import_recipe_get", read_only, "Get import recipe"},
        {"import_list", read_only, "List import"},
    };
}

}  // namespace tavro
