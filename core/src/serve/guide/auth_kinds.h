#pragma once

#include <algorithm>
#include <string_view>

namespace tavro {

// A way to sign in that the guide shows and the builder offers.
struct AuthKind {
    std::string_view kind;
    std::string_view description;
    std::string_view fragment;  // of a connector's definition, as a hint for the agent
};

inline constexpr AuthKind kAuthKinds[] = {
    {"token", "A token sent in the Authorization header: a private app token, a personal access token, an API token.",
     "auth {kind:'bearer', secret:'token'}; secrets [{name:'token', label:'Token'}]"},
    {"api_key", "An API key sent in a custom header or in the query string.",
     "auth {kind:'header', name:'<header name>', secret:'api_key'} or {kind:'query', name:'<parameter>', "
     "secret:'api_key'}; secrets [{name:'api_key', label:'API key'}]"},
    {"basic", "A user name and a password (or an API key as the user) with HTTP Basic.",
     "auth {kind:'basic', user_secret:'username', password_secret:'password'}; secrets [{name:'username'}, "
     "{name:'password'}]"},
    {"login_password", "A login and a password exchanged for a session token (a login endpoint).",
     "auth {kind:'login_exchange', login_url, body:{...'{login}'...'{password}'}, token_path, user_secret:'login', "
     "password_secret:'password'}; secrets [{name:'login'}, {name:'password'}]"},
    {"oauth2_client_credentials", "OAuth 2 with a client id and a client secret, no sign-in screen (server to server).",
     "auth {kind:'oauth2', grant:'client_credentials', token_url, scopes:[...], client_id_secret:'client_id', "
     "client_secret_secret:'client_secret'}; secrets [{name:'client_id'}, {name:'client_secret'}]"},
    {"oauth2_authorization_code",
     "OAuth 2 where a person signs in and approves (an app with a client id, and a secret unless it is a public client).",
     "auth {kind:'oauth2', grant:'authorization_code', authorize_url, token_url, scopes:[...], "
     "client_id_secret:'client_id', client_secret_secret:'client_secret'}; secrets [{name:'client_id'}, "
     "{name:'client_secret'}]"},
};

// Null when there is no such kind.
inline const AuthKind* find_auth_kind(std::string_view kind) {
    const auto found = std::ranges::find(kAuthKinds, kind, &AuthKind::kind);
    return found == std::end(kAuthKinds) ? nullptr : found;
}

}  // namespace tavro
