#include "imports/file_profile.h"
#include "imports/files.h"
#include "imports/import_run.h"
#include "imports/recipes.h"
#include "imports/settings.h"
#include "mcp/tool.h"
#include "state/server_state.h"

namespace tavro {

namespace {

Json run_import(ToolCall& call) {
    return import_run(call.caller, {.file = call.args.text("file"),
                                    .recipe = call.args.text("recipe"),
                                    .dry_run = call.args.flag("dry_run"),
                                    .accept_rejects = call.args.flag("accept_rejects"),
                                    .settings = call.args.json()});
}

Json save_recipe(ToolCall& call) {
    const auto name = call.args.text("name");
    return call.args.flag("remove") ? import_recipe_remove(call.caller, name)
                                    : import_recipe_save(call.caller, name, call.args.json());
}

}  // namespace

std::vector<Tool> file_tools() {
    using enum Tool::Trait;
    return {
        {"file_upload_request", none, "Request file upload", "write",
         [](ToolCall& call) {
             return file_upload_request(call.caller, call.args.text("name"), call.server.settings.public_base_url);
         }},
        {"file_put", none, "Put file", "write",
         [](ToolCall& call) { return file_put(call.caller, call.args.text("name"), call.args.text("text")); }},
        {"file_list", read_only, "List file", "read", [](ToolCall& call) { return file_list(call.caller.store); }},
        {"file_profile", read_only | audit_policy, "Profile file", "read",
         [](ToolCall& call) {
             return file_profile(call.caller, call.args.text("file"),
                                 {.delimiter = call.args.text("delimiter"),
                                  .encoding = call.args.text("encoding"),
                                  .header_line = line_count(call.args, "header_line"),
                                  .lines_below = line_count(call.args, "lines_below")},
                                 {.date_order = date_order_named(call.args.text("date_order")).has_value(),
                                  .decimal = !call.args.text("decimal").empty()});
         }},
        {"import_run", destructive, "Run import", "write", run_import},
        {"import_recipe_save", destructive | self_audited, "Save import recipe", "write", save_recipe, "name"},
        {"import_recipe_get", read_only, "Get import recipe", "read",
         [](ToolCall& call) { return import_recipe_get(call.caller, call.args.text("name")); }},
        {"import_list", read_only, "List import", "read", [](ToolCall& call) { return import_list(call.caller); }},
    };
}

}  // namespace tavro
