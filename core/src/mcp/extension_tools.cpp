/*
 * Lists the tools for anonymization, column transforms and search by meaning, with the traits and
 * title of each. The suggestion entry also holds its handler, which draws the store, the person
 * and the table name from the ToolCall.
 */
#include "govern/anonymization.h"
#include "mcp/tool_table.h"

namespace tavro {

std::vector<Tool> extension_tools() {
    using enum Tool::Trait;
    // Trying a transform on real values carries audit_policy beside read_only, whereas listing the
    // transforms is read_only alone.
    return {
        {"extension_pack_list", read_only, "List built-in extensions"},
        {"extension_anonymization_suggest", read_only | audit_policy, "Suggest how to anonymize a table", "",
         [](ToolCall& call) {
             return extension_anonymization_suggest(call.store, call.person, call.args.text("table"));
         }},
        {"extension_transform_define", none, "Write a transform for a column"},
        {"extension_transform_test", read_only | audit_policy, "Test a transform on real values"},
        {"extension_transform_request_enable", none, "Ask a person to enable a transform"},
        {"extension_transform_list", read_only, "List transforms and masks"},
        {"extension_transform_drop", destructive, "Delete a transform"},
        {"extension_meaning_define", none, "Index a text column for search by meaning"},
        {"extension_meaning_status", read_only | audit_policy, "Search by meaning status"},
        {"extension_meaning_passage_search", read_only | audit_policy, "Search passages by meaning"},
    };
}

}  // namespace tavro
