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

}  // namespace tavro::api
