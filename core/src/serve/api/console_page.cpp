#include "api/console_page.h"

#include "embedded/console_page.h"

namespace tavro::api {

Answer console_page(RouteCall&) {
    return net::Response{.headers = {{"content-type", "text/html; charset=utf-8"},
                                     {"cache-control", "no-store"},
                                     {"x-frame-options", "DENY"},
                                     {"referrer-policy", "no-referrer"}},
                         .body = std::string(embedded::console_page)};
}

// The address is relative, since a proxy may serve this one under a path prefix.
Answer console_link(RouteCall&) { return net::Response{.status = 302, .headers = {{"location", "console"}}}; }

}  // namespace tavro::api
