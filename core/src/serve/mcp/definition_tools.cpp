#include "defs/checks.h"
#include "defs/drops.h"
#include "defs/question_runs.h"
#include "defs/questions.h"
#include "defs/views.h"
#include "mcp/tool.h"

namespace tavro {
namespace {

Json define_question(ToolCall& call) {
    const auto& args = call.args;
    return question_define(call.caller, {.name = args.text("name"),
                                         .base = args.maybe_text("base").value_or(args.text("sql")),
                                         .measures = args.object("measures"),
                                         .dimensions = args.texts("dimensions"),
                                         .params = args.object("params"),
                                         .unit = args.text("unit"),
                                         .description = args.text("description")});
}

QuestionRun question_run_of(JsonView args) {
    // Agents often give a single column without its list.
    const auto column = args.maybe_text("by");
    return {.name = args.text("name"),
            .choice = {.shape = args.maybe_text("shape").value_or("number"),
                       .by = column ? std::vector{*column} : args.texts("by"),
                       .at = args.object("at"),
                       .params = args.object("params")},
            .limit = static_cast<std::uint64_t>(args.count("limit", 200)),
            .each = args.json("each")};
}

Json record_question(ToolCall& call) {
    auto run = question_run_of(call.args);
    run.choice.shape = "number";
    run.record = true;
    return question_run(call.caller, run);
}

Json define_view(ToolCall& call) {
    const auto& args = call.args;
    return view_define(call.caller, {.name = args.text("name"),
                                     .sql = args.text("sql"),
                                     .description = args.text("description"),
                                     .persisted = args.flag("materialize"),
                                     .optional_sources = args.texts("optional_sources")});
}

Json define_check(ToolCall& call) {
    const auto& args = call.args;
    if (args.flag("remove")) return check_remove(call.caller, args.text("name"));
    return check_define(call.caller, {.name = args.text("name"),
                                      .table = args.text("table"),
                                      .sql = args.text("sql"),
                                      .severity = args.maybe_text("severity").value_or("error"),
                                      .description = args.text("description")});
}

}  // namespace

std::vector<Tool> definition_tools() {
    using enum Tool::Trait;
    return {
        {"question_define", destructive | self_audited, "Define question", "schema", define_question, "name"},
        {"question_run", read_only | audit_policy, "Run question", "read",
         [](ToolCall& call) { return question_run(call.caller, question_run_of(call.args)); }},
        {"question_record", audit_policy, "Record question", "write", record_question},
        {"question_list", read_only, "List question", "read",
         [](ToolCall& call) { return question_list(call.caller); }},
        {"question_history", read_only, "History question", "read",
         [](ToolCall& call) {
             return question_history(call.caller, call.args.text("name"), call.args.count("limit"));
         }},
        {"question_drop", destructive, "Drop question", "schema",
         [](ToolCall& call) { return question_drop(call.caller, call.args.text("name")); }},
        {"view_define", destructive, "Define view", "schema", define_view},
        {"view_refresh", destructive, "Refresh view", "write",
         [](ToolCall& call) { return view_refresh(call.caller, call.args.text("name")); }},
        {"view_drop", destructive, "Drop view", "schema",
         [](ToolCall& call) { return view_drop(call.caller, call.args.text("name")); }},
        {"check_define", destructive | self_audited, "Define check", "schema", define_check, "name"},
        {"check_run", audit_policy, "Run check", "read",
         [](ToolCall& call) { return check_run(call.caller, call.args.texts("names")); }},
    };
}

}  // namespace tavro
