#include "api/writeback.h"

#include "api/decision.h"
#include "base/text.h"
#include "writeback/enabling.h"
#include "writeback/outbox_tools.h"
#include "writeback/status.h"

namespace tavro::api {

Answer writeback_page(RouteCall& call) { return writeback_overview(call.reader(*call.store)); }

Answer writeback_switch(RouteCall& call) {
    const bool enable = call.body.flag("enabled");
    return decision(call, enable ? "console_writeback_enable" : "console_writeback_pause", [&](const auto& by) {
        return writeback_set(
            *call.store,
            {.key = {call.path[0], call.path[1]}, .enable = enable, .hash = call.body.maybe_text("hash"), .actor = by});
    });
}

Answer outbox_action(RouteCall& call) {
    return decision(call, "console_outbox_resolve", [&](const auto& by) {
        return outbox_resolve(*call.store, parse_integer(call.path[0]).value(), call.path[1], by);
    });
}

}  // namespace tavro::api
