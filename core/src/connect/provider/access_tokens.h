#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "provider/call_context.h"

// How a connection gets its access token: by a login exchange or from an OAuth 2 token endpoint. A sign-in whose
// snapshot is no longer current, before its request or after it, fails and stores nothing but a replaced refresh token.
//
// A refusal is a SignInRefused, also for everybody who asks later: nothing more is sent before a person has renewed the
// sign-in. Only an answer that speaks of the credentials is one. Any other failure of an endpoint is a
// TemporaryFailure.
namespace tavro {

// The cached token until it is about to end, unless it is the one that the provider `refused`, or a new one. Absent for
// the kinds of sign-in that send a stored secret, or nothing. All tokens of a context are for the account that its
// snapshot names: once somebody else has signed in, this is a TemporaryFailure. (SignedInSources.*)
std::optional<std::string> access_token(ProviderCallContext& context, std::optional<std::string_view> refused = {});

// What the token endpoint gets when a person has signed in at the provider.
struct AuthorizationCode {
    std::string code;
    std::string redirect_uri;  // as in the link that the person followed
    std::string verifier;      // of that link's challenge
};
// Exchanges the code, stores what keeps the connection signed in, and caches the access token. Gives the name of the
// account, empty when the provider does not tell it.
std::string oauth2_redeem_code(ProviderCallContext& context, const AuthorizationCode& code);

}  // namespace tavro
