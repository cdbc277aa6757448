// The commands for remote MCP servers. Each makes one call of the server's local API, which judges the addresses.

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
    return app.engine.local("POST", route, members_of(arguments, {"url"}));
}

Json mcp_probe(App& app, JsonView arguments) { return post_url(app, "/local/mcp/probe", arguments); }
Json mcp_review(App& app, JsonView arguments) { return post_url(app, "/local/mcp/review", arguments); }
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
    const auto action = arguments.text("action");
    if (action != "tools" && action != "keep" && action != "bring_in") throw Error("unknown action");
    return app.engine.local("POST", "/local/mcp/" + action, members_of(arguments, {"url", "token", "tool"}));
}

Json mcp_connections(App& app, JsonView) { return app.engine.local("GET", "/local/mcp/connections"); }

}  // namespace

Commands company_server_commands() {
    using enum Parameter::Kind;
    constexpr Parameter url{"url", text};
    return {
        {"mcp_catalog", {{"q", text}, {"cursor", text}}, mcp_catalog},
        {"mcp_probe", {url}, mcp_probe},
        {"mcp_oauth_start", {url}, mcp_oauth_start},
        {"mcp_review", {url}, mcp_review},
        {"mcp_disconnect", {url}, mcp_disconnect},
        {"mcp_server", {{"action", text}, url, {"token", optional_text}, {"tool", optional_text}}, mcp_server},
        {"mcp_connections", {}, mcp_connections},
    };
}

}  // namespace tavro::desktop
