#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "link/token_answer.h"
#include "net/url.h"

// Proof Key for Code Exchange (RFC 7636, method S256), for every sign-in that runs through a browser.
namespace tavro {

// So many bytes from the secure random source, in base64url without padding.
std::string random_token(std::size_t byte_count);

std::string pkce_challenge(std::string_view verifier);

struct Pkce {
    std::string verifier;  // stays here until the code is exchanged
    std::string challenge;
};
Pkce make_pkce(std::size_t verifier_bytes);

// An OpenID provider repeats the nonce of a request in the token that tells who has signed in, and some refuse a
// request without one. The challenge serves as the nonce, since no other sign-in has it.

// The address of an authorization request, with a nonce when its `scope` asks for "openid". One that it has already, as
// from a connector's definition, is replaced: it is the same for each sign-in, and would not tell them apart.
net::Url with_nonce(const net::Url& request, const std::string& challenge);

// False for tokens that were made for another sign-in. Some providers repeat no nonce: there the verifier alone proves
// whose the code is.
bool has_own_nonce(const TokenAnswer& answer, std::string_view verifier);

}  // namespace tavro
