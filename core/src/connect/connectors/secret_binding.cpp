#include "connectors/secret_binding.h"

#include <algorithm>
#include <set>
#include <string>

#include "connectors/connector.h"
#include "net/url.h"

namespace tavro {

namespace {

using Texts = std::set<std::string>;

Texts origins(JsonView spec) {
    Texts origins;
    for (const auto& address :
         {spec.text("base_url"), spec.text("mcp_url"), spec["auth"].text("login_url"), spec["auth"].text("token_url")})
        if (const auto url = net::Url::parse(address)) origins.insert(url->origin());
    return origins;
}

// The client id of the other grant does not count: a version in between could give that part to any secret.
Texts secrets_in_link(JsonView spec) {
    const auto auth = spec["auth"];
    return auth.text("grant") == "authorization_code" ? Texts{auth.text("client_id_secret")} : Texts();
}

Texts secrets_in_login(JsonView spec) {
    const auto auth = spec["auth"];
    if (sign_in_kind(spec) != SignInKind::login_exchange) return {};
    return {auth.text("user_secret"), auth.text("password_secret")};
}

// Each name is listed with its part, because only the headers are handed to a browser.
Texts secrets_in_session(JsonView spec) {
    const auto auth = spec["auth"];
    if (sign_in_kind(spec) != SignInKind::session) return {};
    return {"cookies " + auth.text("cookies_secret"), "headers " + auth.text("headers_secret")};
}

}  // namespace

bool sends_secrets_elsewhere(const Json& stored, const Json& changed) {
    const auto grows = [&](auto of) { return !std::ranges::includes(of(stored), of(changed)); };
    return grows(origins) || grows(secrets_in_link) || grows(secrets_in_login) || grows(secrets_in_session);
}

}  // namespace tavro
