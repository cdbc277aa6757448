// The commands for remote MCP servers. Each makes one call of the server's local API, which judges the addresses.

#include <algorithm>

#include "app/app.h"
#include "app/command.h"
#include "base/error.h"
#include "net/http.h"

namespace tavro::desktop {

namespace {

constexpr std::size_t kMostQueryBytes = 200;
constexpr std::size_t kMostCursorBytes = 600;

Json mcp_catalog(App& app, JsonView arguments) {
    const auto query = arguments.text("q"), cursor = arguments.text("cursor");
    if (query.size() > kMostQueryBytes || cursor.size() > kMostCursorBytes) throw Error("search text too long");
    auto path = "/local/mcp/catalog?q=" + net::percent_encode(query);
    // The server fetches the catalogue only for a request without a cursor, and takes an empty one for a cursor.
    if (!cursor.empty()) path += "&cursor=" + net::percent_encode(cursor);
    return app.engine.local("GET", path);
}

Json post_url(App& app, std::string_view route, JsonView arguments) {
    return app.engine.local("POST", route, members_of(arguments, {"workspace", "url"}));
}

Json mcp_probe(App& app, JsonView arguments) { return post_url(app, "/local/mcp/probe", arguments); }
Json mcp_review(App& app, JsonView arguments) {
    return app.engine.local("POST", "/local/mcp/review", members_of(arguments, {"workspace", "url", "answer"}));
}
Json mcp_disconnect(App& app, JsonView arguments) { return post_url(app, "/local/mcp/disconnect", arguments); }

// The window tells a server that needs setup, {"error", "needs_setup"}, from one that cannot be reached.
Json mcp_oauth_start(App& app, JsonView arguments) {
    try {
        return post_url(app, "/local/mcp/oauth/start", arguments);
    } catch (const Refusal& refusal) {
        if (!JsonView(refusal.answer).flag("needs_setup")) throw;
        return refusal.answer;
    }
}

Json mcp_server(App& app, JsonView arguments) {
    constexpr std::string_view kActions[] = {"tools", "keep", "cancel", "bring_in"};
    const auto action = arguments.text("action");
    if (std::ranges::count(kActions, action) == 0) throw Error("unknown action");
    return app.engine.local("POST", "/local/mcp/" + action,
                            members_of(arguments, {"workspace", "url", "token", "tool"}));
}

Json mcp_connections(App& app, JsonView arguments) {
    return app.engine.local("GET", in_workspace("/local/mcp/connections", arguments));
}

}  // namespace

Commands company_server_commands() {
    using enum Parameter::Kind;
    constexpr Parameter workspace{"workspace", optional_text}, url{"url", text};
    constexpr Parameter token{"token", optional_text}, tool{"tool", optional_text};
    return {
        {"mcp_catalog", {{"q", text}, {"cursor", text}}, mcp_catalog},
        {"mcp_probe", {workspace, url}, mcp_probe},
        {"mcp_oauth_start", {workspace, url}, mcp_oauth_start},
        {"mcp_review", {workspace, {"url", optional_text}}, mcp_review},
        {"mcp_disconnect", {workspace, url}, mcp_disconnect},
        {"mcp_server", {{"action", text}, workspace, url, token, tool}, mcp_server},
        {"mcp_connections", {workspace}, mcp_connections},
    };
}

}  // namespace tavro::desktop
