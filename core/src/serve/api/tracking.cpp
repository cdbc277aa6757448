#include "api/tracking.h"

namespace tavro::api {

namespace {

net::Response accepted(bool yes) { return {.status = yes ? 204 : 400, .headers = {}, .body = {}}; }

}  // namespace

Answer track_console(RouteCall& call) {
    const bool given = member(call.body, "outcome").is_string();
    return accepted(call.server.telemetry.console_action(call.text("action"), given ? call.text("outcome") : "ok"));
}

Answer track_app(RouteCall& call) {
    return accepted(call.server.telemetry.app_action(call.text("action"), call.text("outcome")));
}

}  // namespace tavro::api
