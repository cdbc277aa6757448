/*
 * Hands reported interface actions to telemetry and answers without a body: 204 if telemetry
 * returns true, otherwise 400. A console report without an outcome counts as "ok".
 */
#include "api/tracking.h"

#include "net/answers.h"

namespace tavro::api {

namespace {

net::Response accepted(bool yes) { return net::status_only(yes ? 204 : 400); }

}  // namespace

Answer track_console(RouteCall& call) {
    const auto outcome = call.body.maybe_text("outcome").value_or("ok");
    return accepted(call.server.telemetry.console_action(call.body.text("action"), outcome));
}

Answer track_app(RouteCall& call) {
    return accepted(call.server.telemetry.app_action(call.body.text("action"), call.body.text("outcome")));
}

}  // namespace tavro::api
