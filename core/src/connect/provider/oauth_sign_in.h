#pragma once

#include <stop_token>
#include <string>
#include <string_view>

#include "base/json.h"
#include "policy/caller.h"
#include "provider/providers.h"
#include "store/store.h"

// A person signs a connection in at its provider, by the authorization-code flow of OAuth 2.
namespace tavro {

// Where providers send the browser back to.
std::string oauth_redirect_uri(std::string_view public_address);

// For a person who manages the connector. Answers {authorize_url, redirect_uri, note}.
Json connector_oauth_start(const Caller& caller, std::string_view connector, std::string_view connection,
                           const std::string& redirect_uri);

// For a state that nobody made here or that was used, whatever workspace it names.
inline constexpr const char* kUnknownAuthorizationLink =
    "this authorization link is unknown or expired: start again from the console";

struct OAuthCallback {
    std::string state;
    std::string code;
    std::string redirect_uri;
    std::string error;    // the code of the provider's refusal; empty when it gave a code
    std::string refusal;  // the same in the provider's own words, if it has any
};

struct OAuthOutcome {
    std::string sentence;   // for the person
    std::string next_link;  // in place of the sentence: where the browser goes on with the sign-in
    std::string host;       // of the provider
};

// The state is spent also when the provider refused or the exchange fails.
OAuthOutcome connector_oauth_callback(Providers& providers, Store& store, const OAuthCallback& callback,
                                      std::stop_token cancel);

}  // namespace tavro
