#include "api/handlers.h"

#include <algorithm>

#include "embedded/console_page.h"
#include "embedded/icon_files.h"
#include "net/answers.h"

namespace tavro::api {

namespace {

net::Response accepted(bool yes) { return net::status_only(yes ? 204 : 400); }

}  // namespace

Answer console_page(RouteCall&) {
    return net::Response{.headers = {{"content-type", "text/html; charset=utf-8"},
                                     {"cache-control", "no-store"},
                                     {"x-frame-options", "DENY"},
                                     {"referrer-policy", "no-referrer"}},
                         .body = std::string(embedded::console_page)};
}

// The address is relative, since a proxy may serve this one under a path prefix.
Answer console_link(RouteCall&) { return net::Response{.status = 302, .headers = {{"location", "console"}}}; }

Answer server_icon(RouteCall&) {
    constexpr std::string_view kFile = "apps/desktop/ui/icons/icon-512.png";
    const auto* const icon =
        std::ranges::find(embedded::icon_files, kFile, [](const auto& file) { return file.first; });
    return net::Response{.headers = {{"content-type", "image/png"}}, .body = std::string(icon->second)};
}

Answer track_console(RouteCall& call) {
    const auto outcome = call.body.maybe_text("outcome").value_or("ok");
    return accepted(call.server.telemetry.console_action(call.body.text("action"), outcome));
}

Answer track_app(RouteCall& call) {
    return accepted(call.server.telemetry.app_action(call.body.text("action"), call.body.text("outcome")));
}

}  // namespace tavro::api
