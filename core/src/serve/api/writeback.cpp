/*
 * Turns write-back requests from the console into calls of the write-back module. Showing the
 * overview takes the caller as they are, while the three changes run inside `decision`, which gets
 * the name of the action and hands the work the `Caller` to do it as.
 */
#include "api/writeback.h"

#include "api/decision.h"
#include "base/text.h"
#include "writeback/enabling.h"
#include "writeback/outbox_tools.h"
#include "writeback/status.h"

namespace tavro::api {

Answer writeback_page(WorkspaceCall& call) { return writeback_overview(call.caller); }

Answer writeback_switch(WorkspaceCall& call) {
    const bool enable = call.body.flag("enabled");
    return decision(call, enable ? "console_writeback_enable" : "console_writeback_pause", [&](const Caller& decider) {
        return writeback_set(
            decider, {.key = {call.path[0], call.path[1]}, .enable = enable, .hash = call.body.maybe_text("hash")});
    });
}

Answer outbox_action(WorkspaceCall& call) {
    return decision(call, "console_outbox_resolve", [&](const Caller& decider) {
        // `value()` throws for a first path segment that is no integer, so nothing is resolved
        // then.
        return outbox_resolve(decider, parse_integer(call.path[0]).value(), call.path[1]);
    });
}

Answer outbox_decision(WorkspaceCall& call) {
    return decision(call, "console_outbox_decide", [&](const Caller& decider) {
        return decide_changes(decider, call.body.text("connector"), call.body.text("connection"),
                              call.body.text("action"));
    });
}

}  // namespace tavro::api
