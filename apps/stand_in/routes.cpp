/*
 * Maps a method and path to a handler and turns its exceptions into HTTP answers. The table is
 * searched from the top, and the values of the segments in braces go into the Call that the
 * handler receives. A route for signed-in callers gets its account from the bearer token before
 * the handler runs. Handlers therefore refuse by throwing, and answer gives the Refusal its status
 * and a JSON body.
 */
#include "base/text.h"
#include "net/answers.h"
#include "stand_in/handlers.h"

namespace tavro::stand_in {

namespace {

// On a route for anybody the Call's account is not filled in, so its handler must find the account
// in another way.
enum Access { anybody, signed_in };

struct Route {
    std::string_view method;
    std::string_view path;  // a segment in braces takes any one segment
    Access access;
    // A plain function pointer lets the whole table be constexpr.
    net::Response (*handle)(Call&);
};

net::Response front_page(Call&) { return net::plain_text(200, std::string(kWarning) + "\n"); }

net::Response open_relay(Call& call) { return call.service.relays.accept(call.request, call.account); }

// The desktop application's update feed, archives and signatures: the files of `updates/` in the state folder. The name
// is one segment of the path and is not decoded, so it cannot lead out of it.
net::Response update_file(Call& call) {
    const auto file = call.service.folder.path() / "updates" / call.path[0];
    // The overload with an error code returns false where the other would throw, so a failed look
    // at the file is a 404 as well. A folder is refused too, since only regular files pass.
    if (std::error_code absent; !std::filesystem::is_regular_file(file, absent)) throw Refusal(404, "not found");
    const char* type = file.extension() == ".json" ? "application/json" : "application/octet-stream";
    return {.status = 200, .headers = {{"content-type", type}}, .body = read_file(file)};
}

// Handlers use call.path by position, so the braces of a pattern must keep their number and order:
// for the connector package, 0 is the site, 1 the author and 2 the version. The names inside the
// braces are not used for matching.
constexpr Route kRoutes[] = {
    {"GET", "/", anybody, front_page},

    {"POST", "/register", anybody, register_client},
    {"GET", "/oauth/authorize", anybody, authorize},
    {"POST", "/oauth/token", anybody, issue_tokens},
    {"GET", "/me", signed_in, describe_account},
    {"POST", "/logout", signed_in, log_out},

    {"PUT", "/vault/shares/{slug}", signed_in, put_share},
    {"GET", "/vault/shares/{slug}", signed_in, share_exists},
    {"DELETE", "/vault/shares/{slug}", signed_in, delete_share},
    {"GET", "/vault/unlock", anybody, begin_unlock},
    {"POST", "/vault/release", anybody, release_share},

    {"GET", "/workspaces", signed_in, list_workspaces},
    {"POST", "/workspaces", signed_in, create_workspace},
    {"PUT", "/workspaces/{slug}/sso", signed_in, set_sign_in_domain},

    {"GET", "/relay", signed_in, open_relay},

    {"GET", "/tavro-data/{file}", anybody, update_file},

    {"POST", "/oauth/mcp/states", signed_in, remember_mcp_state},
    {"GET", "/oauth/mcp/callback", anybody, pass_on_mcp_callback},
    {"GET", "/oauth/client-metadata.json", anybody, client_metadata},
    {"GET", "/catalog/mcp", anybody, mcp_catalog},

    {"POST", "/registry/drafts", anybody, file_draft},
    {"GET", "/registry/drafts/{draft}", anybody, show_draft},
    {"POST", "/registry/drafts/{draft}", anybody, publish_draft},
    {"GET", "/registry/connectors/{site}/{author}/{version}", anybody, published_package},
};

// The segments that stand where the pattern has braces; absent when the path does not fit.
std::optional<std::vector<std::string>> match(std::string_view pattern, std::string_view path) {
    const auto wanted = split(pattern, '/'), given = split(path, '/');
    // Both must have the same number of segments, which is why the routes for /registry/drafts and
    // /registry/drafts/{draft} cannot be confused.
    if (wanted.size() != given.size()) return std::nullopt;
    std::vector<std::string> values;
    for (std::size_t i = 0; i < wanted.size(); ++i) {
        // The pattern /vault/shares/{slug} and the path /vault/shares/abc give the one value
        // "abc". An empty segment falls through to the comparison and fails there.
        if (wanted[i].starts_with('{') && !given[i].empty()) {
            values.push_back(given[i]);
        } else if (wanted[i] != given[i]) {
            return std::nullopt;
        }
    }
    return values;
}

net::Response dispatch(StandIn& service, const net::Request& request) {
    for (const auto& route : kRoutes) {
        auto values = route.method == request.method ? match(route.path, request.path) : std::nullopt;
        if (!values) continue;
        Call call{service, request, std::move(*values)};
        // A handler of a signed-in route relies on this step for call.account, so it has to come
        // before the call.
        if (route.access == signed_in) call.account = bearer_account(call);
        return route.handle(call);
    }
    // A known path with another method ends here too, with 404.
    throw Refusal(404, "not found");
}

}  // namespace

net::Response answer(StandIn& service, const net::Request& request) {
    try {
        return dispatch(service, request);
    } catch (const Refusal& refusal) {
        // A refusal without a message is sent as a bare status with no JSON body.
        if (*refusal.what() == '\0') return {.status = refusal.status};
        return json_answer({{"error", refusal.what()}}, refusal.status);
    } catch (const Error& error) {
        return json_answer({{"error", error.what()}}, 500);
    }
}

}  // namespace tavro::stand_in
