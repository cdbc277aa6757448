#include "definitions/whole_sight.h"
#include "mcp/tool_table.h"
#include "site_learning/site_learn.h"
#include "state/server_state.h"

namespace tavro {

namespace {

using Operation = Json (*)(ToolCall& call, const std::string& session);

Handler on_session(Operation operation) {
    return [operation](ToolCall& call) { return operation(call, call.args.text("session")); };
}

// For the operations that show what the site answers, without any mask.
template <Operation operation>
Json reading_site(ToolCall& call, const std::string& session) {
    const auto brief = learn_session_brief(call.server.hub, call.caller.person.email, session);
    require_site_whole(call.caller, JsonView(brief).text("site"));
    return operation(call, session);
}

Json start(ToolCall& call, const std::string&) {
    require_site_whole(call.caller, call.args.text("site"));
    return site_learn_start(call.server.hub, call.caller.person.email, call.args.text("site"), call.args.text("goal"),
                            call.args.text("connector"), call.server.settings.open);
}

Json follow(ToolCall& call, const std::string& session) {
    const auto& caller = call.caller;
    return site_learn_status(call.server.hub, caller.person.email, caller.store.workspace(), session,
                             call.args.flag("wait"), call.cancel);
}

Json list_exchanges(ToolCall& call, const std::string& session) {
    return site_learn_calls(call.server.hub, call.caller.person.email, session, call.args);
}

Json read_exchange(ToolCall& call, const std::string& session) {
    return site_learn_call(call.server.hub, call.caller.person.email, session, call.args);
}

Json note(ToolCall& call, const std::string& session) {
    return site_learn_note(call.server.hub, call.caller.person.email, session, call.args);
}

Json try_request(ToolCall& call, const std::string& session) {
    return site_learn_try(call.server.hub, call.caller.person.email, session, call.args, call.cancel);
}

Json stop(ToolCall& call, const std::string& session) {
    return site_learn_stop(call.server.hub, call.caller.person.email, session);
}

}  // namespace

std::vector<Tool> site_learn_tools() {
    using enum Tool::Trait;
    return {
        {"site_learn_start", destructive | open_world, "Learn a connector from a site", "schema", on_session(start),
         "session"},
        {"site_learn_status", read_only | waits, "Follow the demonstration", "schema", on_session(reading_site<follow>),
         "session"},
        {"site_learn_calls", read_only, "List the site's exchanges", "schema", on_session(reading_site<list_exchanges>),
         "session"},
        {"site_learn_call", read_only, "Read one exchange", "schema", on_session(reading_site<read_exchange>),
         "session"},
        {"site_learn_note", none, "Show what you understood", "schema", on_session(note), "session"},
        {"site_learn_try", destructive | open_world, "Try a read call in the browser", "schema",
         on_session(reading_site<try_request>), "session"},
        {"site_learn_stop", none, "Stop learning", "schema", on_session(stop), "session"},
    };
}

}  // namespace tavro
