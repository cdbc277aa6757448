#include "api/route.h"

#include "base/text.h"
#include "net/http.h"

namespace tavro {

Caller RouteCall::reader(Store& of) const {
    if (requester.administrator())
        return Caller::unbound(of, {.email = "administrator", .hidden = {}, .client = {}, .rights = {"read"}});
    Person person = *requester.person;
    person.rights.insert("read");
    return {of, std::move(person)};
}

std::string RouteCall::header(std::string_view name) const { return header_text(request, name); }

std::string RouteCall::query(std::string_view key) const { return net::query_value(request.query, key).value_or(""); }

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
