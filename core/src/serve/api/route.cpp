#include "api/route.h"

#include <fmt/format.h>

#include "base/text.h"
#include "net/http.h"

namespace tavro {

std::string RouteCall::header(std::string_view name) const { return header_text(request, name); }

std::string RouteCall::query(std::string_view key) const { return net::query_value(request.query, key).value_or(""); }

void check_reach(const Route& route) {
    using Kind = Guard::Kind;
    const auto& [kind, passes, action, audited] = route.guard;
    const bool for_administrator = kind == Kind::admin && passes == Passes::administrator;
    const bool for_workspace_owner = for_administrator || kind == Kind::local;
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
    return sha256(value.starts_with(kScheme) ? trim(value.substr(kScheme.size())) : std::string_view());
}

std::string request_workspace(ServerState& server, const net::Request& request) {
    if (auto name = header_text(request, "x-tavro-workspace"); !name.empty()) return name;
    if (server.settings.local) return server.registry.local_workspace(header_text(request, "x-tavro-local-workspace"));
    return server.registry.default_workspace();
}

}  // namespace tavro
