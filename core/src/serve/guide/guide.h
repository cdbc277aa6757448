#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

namespace tavro {

// The user guide that agents read: {topic, guide}. Without a topic it is the work order, under the topic "start". A
// topic that does not exist is answered too, with {error, topics}.
Json workspace_guide(std::string_view topic, bool why_required);

// What this release of the server can do: {release, engine, changes}.
Json changelog();

// `why` is the sentence in which an agent says what a call is for. Every tool takes it; a setting makes it required.
// What it should hold, as agents read it in each tool's description.
std::string_view why_description(bool required);
// Refuses a required `why` of fewer than 12 or more than 300 characters, runs of white space counting as one.
void check_why(std::string_view why);

struct Section {
    std::string topic;
    std::string text;
};

// Reads a file of texts that begins each with a heading "# topic". Its line breaks only keep it readable.
std::vector<Section> read_sections(std::string_view file);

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
