#include "govern/anonymization.h"
#include "mcp/tool.h"
#include "meaning/tools.h"
#include "state/server_state.h"
#include "transforms/packs.h"
#include "transforms/transforms.h"

namespace tavro {
namespace {

TrialRequest trial_of(JsonView args) {
    return {.samples = args.list("samples"),
            .table = args.maybe_text("table"),
            .column = args.maybe_text("column"),
            .arguments = args.list("args"),
            .expect = args.list("expect")};
}

Json define_transform(ToolCall& call) {
    const auto& args = call.args;
    return extension_transform_define(call.caller, {.name = args.text("name"),
                                                    .title = args.text("title"),
                                                    .purpose = args.text("purpose"),
                                                    .code = args.text("code")});
}

Json test_transform(ToolCall& call) {
    return extension_transform_test(call.caller, call.args.text("name"), call.args.maybe_text("code"),
                                    trial_of(call.args), call.cancel, &call.server.providers.script_memory);
}

Json request_transform(ToolCall& call) {
    return extension_transform_request_enable(call.caller, call.args.text("name"), trial_of(call.args), call.cancel,
                                              &call.server.providers.script_memory);
}

Json define_meaning(ToolCall& call) {
    const auto& args = call.args;
    return extension_meaning_define(call.server.indexers, call.caller,
                                    {.table = args.text("table"),
                                     .text_column = args.text("text_column"),
                                     .speaker_column = args.text("speaker_column"),
                                     .time_column = args.text("time_column")});
}

Json search_passages(ToolCall& call) {
    const auto& args = call.args;
    return extension_meaning_passage_search(call.server.indexers, call.caller,
                                            {.table = args.text("table"),
                                             .text = args.text("text"),
                                             .k = args.maybe_count("k"),
                                             .mode = args.maybe_text("mode")});
}

}  // namespace

std::vector<Tool> extension_tools() {
    using enum Tool::Trait;
    return {
        {"extension_pack_list", read_only, "List built-in extensions", "read",
         [](ToolCall& call) { return extension_pack_list(call.caller); }},
        {"extension_anonymization_suggest", read_only | audit_policy, "Suggest how to anonymize a table", "read",
         [](ToolCall& call) { return extension_anonymization_suggest(call.caller, call.args.text("table")); }},
        {"extension_transform_define", none, "Write a transform for a column", "govern", define_transform},
        {"extension_transform_test", read_only | waits | audit_policy, "Test a transform on real values", "read",
         test_transform},
        {"extension_transform_request_enable", waits, "Ask a person to enable a transform", "govern",
         request_transform},
        {"extension_transform_list", read_only, "List transforms and masks", "govern",
         [](ToolCall& call) { return extension_transform_list(call.caller); }},
        {"extension_transform_drop", destructive, "Delete a transform", "govern",
         [](ToolCall& call) { return extension_transform_drop(call.caller, call.args.text("name")); }},
        {"extension_meaning_define", none, "Index a text column for search by meaning", "schema", define_meaning},
        {"extension_meaning_status", read_only | audit_policy, "Search by meaning status", "read",
         [](ToolCall& call) { return extension_meaning_status(call.caller); }},
        {"extension_meaning_passage_search", read_only | audit_policy, "Search passages by meaning", "read",
         search_passages},
    };
}

}  // namespace tavro
