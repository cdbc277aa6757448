/*
 * Runs sessions in which a connector is learned from a site in the person's browser. The start
 * needs the whole sight of the site; later calls name the session, which the shared hub looks up
 * together with the caller's email. Handlers that show the site's answers pass through
 * `readable_session` before their operation, while notes and the stop hand the session straight
 * on.
 */
#include "definitions/whole_sight.h"
#include "mcp/tool.h"
#include "site_learning/site_learn.h"
#include "state/server_state.h"

namespace tavro {

namespace {

Json start(ToolCall& call) {
    // Comes before the start, so that a refusal leaves no session behind.
    require_site_whole(call.caller, call.args.text("site"));
    return site_learn_start(call.server.hub, call.caller.person.email, call.args.text("site"), call.args.text("goal"),
                            call.args.text("connector"), call.server.settings.open);
}

// For the operations that show what the site answers, without any mask.
std::string readable_session(const ToolCall& call) {
    auto session = call.args.text("session");
    // The site comes from the session's own brief and not from the arguments, so the check
    // concerns the site that the session belongs to. It is made at each such call, not just at the
    // start.
    const auto brief = learn_session_brief(call.server.hub, call.caller.person.email, session);
    require_site_whole(call.caller, JsonView(brief).text("site"));
    return session;
}

Json follow(ToolCall& call) {
    const auto& caller = call.caller;
    return site_learn_status(call.server.hub, caller.person.email, caller.store.workspace(), readable_session(call),
                             call.args.flag("wait"), call.cancel);
}

// With the operation as a template argument, each instance has the plain signature of a handler
// and can stand in the table. Operations that also take a stop token do not fit and have handlers
// of their own.
template <Json (*operation)(BrowserHub&, const std::string&, const std::string&, JsonView)>
Json read(ToolCall& call) {
    return operation(call.server.hub, call.caller.person.email, readable_session(call), call.args);
}

Json note(ToolCall& call) {
    return site_learn_note(call.server.hub, call.caller.person.email, call.args.text("session"), call.args);
}

Json try_request(ToolCall& call) {
    return site_learn_try(call.server.hub, call.caller.person.email, readable_session(call), call.args, call.cancel);
}

Json stop(ToolCall& call) {
    return site_learn_stop(call.server.hub, call.caller.person.email, call.args.text("session"));
}

}  // namespace

std::vector<Tool> site_learn_tools() {
    using enum Tool::Trait;
    return {
        {"site_learn_start", destructive | open_world, "Learn a connector from a site", "schema", start, "session"},
        {"site_learn_status", read_only | waits, "Follow the demonstration", "schema", follow, "session"},
        {"site_learn_calls", read_only, "List the site's exchanges", "schema", read<site_learn_calls>, "session"},
        {"site_learn_call", read_only, "Read one exchange", "schema", read<site_learn_call>, "session"},
        {"site_learn_note", none, "Show what you understood", "schema", note, "session"},
        {"site_learn_try", destructive | open_world, "Try a read call in the browser", "schema", try_request,
         "session"},
        {"site_learn_stop", none, "Stop learning", "schema", stop, "session"},
    };
}

}  // namespace tavro
