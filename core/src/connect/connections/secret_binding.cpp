#include "connections/secret_binding.h"

#include "connections/secrets.h"
#include "definitions/addresses.h"
#include "definitions/connector.h"

namespace tavro {

Json sign_in_request(const ConnectorSpec& spec) {
    const auto& auth = spec.auth;
    const auto kind = sign_in_kind(spec);
    if (kind == SignInKind::session) return Json::array({"session", auth.cookies_secret, auth.headers_secret});
    if (kind == SignInKind::login_exchange) {
        return Json::array({"login", auth.login_url, *auth.login_headers, auth.form, *auth.body, auth.user_secret,
                            auth.password_secret});
    }
    if (kind != SignInKind::oauth2) return nullptr;
    // When a person signs in, the scopes are not in this request but in the link that the person opens.
    const auto scopes = needs_authorization(spec) ? Json() : or_null(auth.scopes);
    return Json::array(
        {"oauth2", auth.grant, auth.token_url, auth.client_id_secret, auth.client_secret_secret, scopes});
}

namespace {

Json places_of_secrets(const ConnectorSpec& spec) {
    // Code may only read at a web API, but each request to an MCP server is a POST to its very address.
    return Json::array({origin_of(spec.base_url.value_or("")), or_null(spec.mcp_url), sign_in_request(spec)});
}

}  // namespace

// A new way of sending a secret is judged here too. (Definitions.BindSecretsToTheOriginsThatTheyWereEnteredFor)
bool sends_secrets_elsewhere(const ConnectorSpec& stored, const ConnectorSpec& changed) {
    return places_of_secrets(stored) != places_of_secrets(changed);
}

}  // namespace tavro
