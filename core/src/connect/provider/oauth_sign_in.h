#pragma once

#include <stop_token>
#include <string>
#include <string_view>

#include "base/json.h"
#include "provider/providers.h"
#include "store/store.h"

// A person signs a connection in at its provider, by the authorization-code flow of OAuth 2.
namespace tavro {

// Where providers send the browser back to.
std::string oauth_redirect_uri(std::string_view public_address);

// Answers {authorize_url, redirect_uri, note}.
Json connector_oauth_start(Store& store, std::string_view connector, std::string_view connection,
                           const std::string& redirect_uri);

// For a state that nobody made here or that was used, whatever workspace it names.
inline constexpr const char* kUnknownAuthorizationLink =
    "this authorization link is unknown or expired: start again from the console";

struct OAuthCallback {
    std::string state;
    std::string code;
    std::string redirect_uri;
    std::string refusal;  // why the provider gave no code, in its own words; empty when it gave one
};

// Gives the sentence for the person. The state is spent also when the provider refused or the exchange fails.
std::string connector_oauth_callback(Providers& providers, Store& store, const OAuthCallback& callback,
                                     std::stop_token cancel);

}  // namespace tavro
