#include "api/route.h"

#include <algorithm>

#include "base/text.h"

namespace tavro {

std::string RouteCall::header(std::string_view name) const { return header_text(request, name); }

std::string RouteCall::query(std::string_view key) const { return net::query_value(request.query, key).value_or(""); }

std::string header_text(const net::Request& request, std::string_view name) {
    const auto value = request.headers.find(name);
    const auto allowed = [](char c) { return (c >= 32 && c <= 126) || c == '\t'; };
    if (!value || !std::ranges::all_of(*value, allowed)) return {};
    return std::string(trim(*value));
}

Digest bearer_digest(const net::Request& request) {
    constexpr std::string_view kScheme = "Bearer ";
    const auto value = request.headers.find("authorization");
    const bool usable = value && value->starts_with(kScheme) && !header_text(request, "authorization").empty();
    return sha256(usable ? trim(value->substr(kScheme.size())) : std::string_view());
}

std::string request_workspace(ServerState& server, const net::Request& request) {
    if (auto name = header_text(request, "x-tavro-workspace"); !name.empty()) return name;
    if (server.local) return server.registry.local_workspace(header_text(request, "x-tavro-local-workspace"));
    return server.registry.default_workspace();
}

}  // namespace tavro
