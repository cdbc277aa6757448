#include "connections/secret_binding.h"

#include <vector>

#include "connections/secrets.h"
#include "definitions/addresses.h"
#include "definitions/connector.h"

namespace tavro {

namespace {

// The members of `auth` that say how its secrets travel apart from the provider's own requests.
std::vector<const char*> sign_in_members(JsonView spec) {
    const auto kind = sign_in_kind(spec);
    if (kind == SignInKind::session) return {"cookies_secret", "headers_secret"};
    if (kind == SignInKind::login_exchange)
        return {"login_url", "login_headers", "form", "body", "user_secret", "password_secret"};
    if (kind != SignInKind::oauth2) return {};
    // When a person signs in, the scopes are not in this request but in the link that the person opens.
    if (needs_authorization(spec)) return {"grant", "token_url", "client_id_secret", "client_secret_secret"};
    return {"grant", "token_url", "client_id_secret", "client_secret_secret", "scopes"};
}

Json places_of_secrets(JsonView spec) {
    // Code may only read at a web API, but each request to an MCP server is a POST to its very address.
    Json places = Json::array({origin_of(spec.text("base_url")), spec.json("mcp_url")});
    for (const auto* name : sign_in_members(spec)) places.push_back({{name, spec["auth"].json(name)}});
    return places;
}

}  // namespace

bool sends_secrets_elsewhere(const Json& stored, const Json& changed) {
    return places_of_secrets(stored) != places_of_secrets(changed);
}

}  // namespace tavro
