/*
 * Lists the tools for the workspace itself, its tables, SQL, guide and feedback. Most of the work
 * is passed on; feedback is checked and stored here, through send_feedback.
 */
#include "api/server_state.h"
#include "base/error.h"
#include "base/text.h"
#include "mcp/changelog.h"
#include "mcp/guide.h"
#include "mcp/tool_table.h"
#include "mcp/why.h"

namespace tavro {
namespace {

// The refusal in send_feedback spells this number out, so the two must change together.
constexpr std::size_t kShortestFeedback = 20;
constexpr std::size_t kLongestFeedback = 4000;

Json send_feedback(Store& store, const Person& person, std::string_view message, std::string_view kind) {
    // Characters are counted, not bytes, so accented letters do not help a short message over the
    // limit. The check comes before the writer is taken.
    if (char_count(message) < kShortestFeedback) {
        throw Error("feedback_send: say what you tried, what you expected and what happened (20 characters at least)");
    }
    with_writer(store, person.email, [&](db::Connection& db) {
        // A long message is cut, not refused: of 5000 characters the first 4000 are stored, and
        // the answer does not mention the cut.
        db.run("INSERT INTO _tavro_feedback(person, kind, message) VALUES(?,?,?)", person.email, kind,
               first_chars(message, kLongestFeedback));
    });
    return {{"sent", true}, {"note", "recorded in this space; the administrator can read it"}};
}

}  // namespace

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
        {"workspace_guide", read_only, "Workspace guide", "",
         [](ToolCall& call) {
             // The telemetry flag is read at each call, so the guide follows a change of the flag
             // without a restart.
             return workspace_guide(call.args.text("topic"), why_required(call.server.telemetry.require_why()));
         }},
        {"workspace_health", read_only, "Workspace health"},
        {"workspace_changelog", read_only, "What changed", "", [](ToolCall&) { return changelog(); }},
        {"feedback_send", none, "Send feedback", "read",
         [](ToolCall& call) {
             return send_feedback(call.store, call.person, call.args.text("message"), call.args.text("kind"));
         }},
    };
}

}  // namespace tavro
