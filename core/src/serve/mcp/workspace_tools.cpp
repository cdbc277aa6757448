/*
 * Serves the tools on a workspace's tables, on SQL, and on its guide, health and feedback.
 * Handlers turn the arguments into the request of an operation and pass the caller along wherever
 * the answer depends on who asks. Writes of rows go by way of the writeback operations, reads by
 * SQL through the guard. Definitions of tables are built completely in memory before anything is
 * stored.
 */
#include "base/error.h"
#include "base/text.h"
#include "catalog/history.h"
#include "catalog/rows.h"
#include "catalog/tables.h"
#include "connectors/legacy_seal.h"
#include "defs/describe.h"
#include "defs/drops.h"
#include "defs/table_profile.h"
#include "guard/agent_write.h"
#include "guard/read.h"
#include "guide/guide.h"
#include "health/report.h"
#include "mcp/tool.h"
#include "state/server_state.h"
#include "writeback/outbox_tools.h"
#include "writeback/writes.h"

namespace tavro {
namespace {

constexpr std::size_t kShortestFeedback = 20;
constexpr std::size_t kLongestFeedback = 4000;

Json send_feedback(const Caller& caller, std::string_view message, std::string_view kind) {
    // Too short is refused, too long is cut: 19 characters throw, 20 pass, and of 5000 the first
    // 4000 are kept. The check stands before the writer is taken, so a refused message does not
    // occupy it.
    if (char_count(message) < kShortestFeedback) {
        throw Error("feedback_send: say what you tried, what you expected and what happened (20 characters at least)");
    }
    with_writer(caller.store, caller.person.email, [&](db::Connection& db) {
        // The values are bound and not written into the statement, so quotes in a message do no
        // harm to it.
        db.run("INSERT INTO _tavro_feedback(person, kind, message) VALUES(?,?,?)", caller.person.email, kind,
               first_chars(message, kLongestFeedback));
    });
    return {{"sent", true}, {"note", "recorded in this space; the administrator can read it"}};
}

Json query_sql(ToolCall& call) {
    const auto sql = call.args.text("sql");
    Json answer = sql_guard_read(call.caller, sql, call.args.list("params"), call.args.count("limit"));
    // Asked only after the guarded read has succeeded, since a refusal there throws first. The
    // member `held` is left out when there is nothing to tell, so its presence alone carries
    // meaning.
    if (const auto held = held_rows_read(call.caller, sql)) answer["held"] = *held;
    return answer;
}

Json execute_sql(ToolCall& call) {
    return writeback_execute(call.caller, call.args.text("sql"), call.args.list("params"));
}

TableDefinition table_definition(JsonView args) {
    // An absent preset counts as `plain`. Any other word gets this refusal before the rest of the
    // arguments is read.
    if (args.maybe_text("preset").value_or("plain") != "plain")
        throw Error("`source` and `entity` presets: not yet in the core (POC)");
    TableDefinition table{.name = args.text("name"),
                          .columns = {},
                          .primary_key = args.texts("primary_key"),
                          .description = args.text("description")};
    for (const JsonView column : args.list("columns")) {
        // One computed column refuses the whole definition, even if the columns before it were
        // fine. Nothing has been stored by then, because `table_define` gets the table only once
        // this function has returned.
        if (column.has("derived")) throw Error("computed columns (`derived`): not yet in the core (POC)");
        // A column that gives only its name, such as `city`, becomes a text column that may be
        // null.
        table.columns.push_back({.name = column.text("name"),
                                 .type = column.maybe_text("type").value_or("text"),
                                 .description = column.text("description"),
                                 .nullable = column.flag("nullable", true)});
    }
    return table;
}

Json upsert_table(ToolCall& call) {
    // Built once and kept, because the writeback and the plain upsert below both work from it.
    const RowWrite write{.table = call.args.text("table"),
                         .rows = call.args.list("rows").elements(),
                         .key_columns = call.args.texts("key_columns")};
    // The writeback is asked first. If it gives an answer, the write has been dealt with there,
    // and the rows must not be upserted here as well. Only an empty result leads on to the plain
    // upsert; in the opposite order the rows would be stored before the writeback had its say.
    if (auto answer = writeback_upsert(call.caller, write)) return std::move(*answer);
    return upsert_rows(call.caller, write);
}

}  // namespace

std::vector<Tool> workspace_tools() {
    using enum Tool::Trait;
    // The guide and the changelog are for everybody: their handlers do not pass the caller on, so
    // the answers do not depend on who asks. Feedback is stored, yet asks only for the right to
    // read, so that people who may not change tables can send it too. The reads that describe or
    // show tables carry `audit_policy`, and the rows that name an argument at their end are
    // audited by it.
    return {
        {"workspace_describe", read_only | audit_policy, "Describe the workspace", "read",
         [](ToolCall& call) { return workspace_describe(call.caller); }},
        {"sql_query", read_only | audit_policy, "SQL query", "read", query_sql},
        {"sql_execute", destructive, "SQL write", "write", execute_sql, "sql"},
        {"table_define", none, "Define table", "schema",
         [](ToolCall& call) { return table_define(call.caller, table_definition(call.args)); }, "name"},
        {"table_seal", none, "Seal table", "schema",
         [](ToolCall& call) { return table_seal(call.caller, call.args.text("table")); }},
        {"table_describe", read_only | audit_policy, "Describe table", "read",
         [](ToolCall& call) {
             return table_describe(call.caller, call.args.text("table"), call.args.count("sample"));
         }},
        {"table_upsert", destructive, "Upsert table", "write", upsert_table, "table"},
        {"table_history", read_only | audit_policy, "History table", "read",
         [](ToolCall& call) {
             return table_history(call.caller, {.table = call.args.text("table"),
                                                .limit = call.args.count("limit"),
                                                .before = call.args.text("before"),
                                                .row_key = call.args.text("row_key")});
         }},
        {"table_drop", destructive, "Drop table", "schema",
         [](ToolCall& call) { return table_drop(call.caller, call.args.text("table")); }},
        {"table_profile", read_only | audit_policy, "Profile table", "read",
         [](ToolCall& call) { return table_profile(call.caller, call.args.text("table")); }},
        {"workspace_guide", read_only, "Workspace guide", kForEverybody,
         [](ToolCall& call) { return workspace_guide(call.args.text("topic"), call.server.why_required()); }},
        {"workspace_health", read_only, "Workspace health", "read",
         [](ToolCall& call) { return workspace_health_report(call.caller, call.server.daily_backups); }},
        {"workspace_changelog", read_only, "What changed", kForEverybody, [](ToolCall&) { return changelog(); }},
        {"feedback_send", none, "Send feedback", "read",
         [](ToolCall& call) { return send_feedback(call.caller, call.args.text("message"), call.args.text("kind")); }},
    };
}

}  // namespace tavro
