/*
 * Reads from a request's headers which workspace it addresses and which bearer token it brings,
 * and checks that a route's handler type suits its guard. Header values pass through
 * `net::visible_header`, so an unusable value counts as a missing one.
 */
#include "api/route.h"

#include <fmt/format.h>

#include "base/text.h"
#include "net/http.h"

namespace tavro {

namespace {

// The bundle for agent programs sends its setting, percent-encoded: what the window calls a workspace, or nothing,
// which means the one that the window shows or showed last.
std::string window_workspace(WorkspaceRegistry& registry, std::string_view setting) {
    const auto text = net::percent_decode(setting);
    if (!text) throw Error("header x-tavro-window-workspace: not percent-encoded UTF-8");
    return text->empty() ? registry.shown_workspace() : registry.workspace_called(*text);
}

}  // namespace

std::string RouteCall::header(std::string_view name) const { return header_text(request, name); }

std::string RouteCall::query(std::string_view key) const { return net::query_value(request.query, key).value_or(""); }

void check_reach(const Route& route) {
    using Kind = Guard::Kind;
    const auto& [kind, passes, action, audited] = route.guard;
    const bool for_administrator = kind == Kind::admin && passes == Passes::administrator;
    const bool for_workspace_owner = for_administrator || kind == Kind::local;
    // A closed route passes nobody and a plain handler reaches no store by its type, so both fit.
    // For example, an `admin` guard for `managers` fits a workspace handler but throws for an
    // administrator or server handler, and an open guard fits a server handler but not a workspace
    // one.
    bool fits = kind == Kind::closed || std::holds_alternative<PlainHandler>(route.handle);
    if (std::holds_alternative<WorkspaceHandler>(route.handle)) fits |= kind == Kind::admin || kind == Kind::local;
    if (std::holds_alternative<AdministratorHandler>(route.handle)) fits |= for_workspace_owner;
    if (std::holds_alternative<ServerHandler>(route.handle)) fits |= kind != Kind::admin || for_administrator;
    if (!fits)
        throw Error(fmt::format("{} {}: the handler reaches more than the guard judges", route.methods, route.path));
}

std::string header_text(const net::Request& request, std::string_view name) {
    return std::string(trim(net::visible_header(request.headers, name).value_or("")));
}

Digest bearer_digest(const net::Request& request) {
    constexpr std::string_view kScheme = "Bearer ";
    const auto value = net::visible_header(request.headers, "authorization").value_or("");
    // "Bearer  abc " gives the digest of "abc"; another scheme, such as "Basic abc", gives that of
    // the empty text.
    return sha256(value.starts_with(kScheme) ? trim(value.substr(kScheme.size())) : std::string_view());
}

std::string request_workspace(ServerState& server, const net::Request& request) {
    if (auto name = header_text(request, "x-tavro-workspace"); !name.empty()) return name;
    if (!server.settings.local) return server.registry.default_workspace();
    // Tested by presence, because `header_text` cannot tell a missing header from an empty one,
    // and an empty one means the workspace that is shown. An explicit `x-tavro-workspace` has won
    // before this, and a server that is not local ignores both window headers.
    if (request.headers.find("x-tavro-window-workspace"))
        return window_workspace(server.registry, header_text(request, "x-tavro-window-workspace"));
    return server.registry.local_workspace(header_text(request, "x-tavro-local-workspace"));
}

}  // namespace tavro
