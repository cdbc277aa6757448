/*
 * Serves the page of an upload link, checks the link and receives the file. The path holds the
 * workspace and then the token.
 */
#include "api/handlers.h"

#include "base/text.h"
#include "embedded/upload_page.h"
#include "imports/files.h"

namespace tavro::api {

namespace {

// A workspace that cannot be opened has no valid links.
bool takes_file(ServerCall& call) {
    // Uses the check that guards the upload itself, and turns its refusal into a closed page
    // instead of an error.
    try {
        upload_check(call);
        return true;
    } catch (const Error&) {
        return false;
    }
}

}  // namespace

Answer upload_page(ServerCall& call) {
    const bool is_open = takes_file(call);
    // The same address turns from 200 to 410, hence no caching; the referrer policy keeps the
    // token in the path from reaching other sites.
    return net::Response{.status = is_open ? 200 : 410,
                         .headers = {{"content-type", "text/html; charset=utf-8"},
                                     {"cache-control", "no-store"},
                                     {"referrer-policy", "no-referrer"}},
                         .body = replace_all(embedded::upload_page, "/*LINK*/", is_open ? "open" : "closed")};
}

std::string upload_check(ServerCall& call) {
    return upload_link_owner(call.state.registry.workspace(call.path[0]), call.path[1]);
}

Answer upload_put(ServerCall& call) {
    Store& store = call.state.registry.workspace(call.path[0]);
    // `bytes` is null unless the route takes `Body::bytes`.
    return upload_receive(store, call.path[1], call.query("name"), *call.bytes);
}

}  // namespace tavro::api
