#pragma once

#include <string>
#include <string_view>

#include "link/token_answer.h"
#include "net/url.h"

// An OpenID provider repeats the nonce of a request in the token that tells who has signed in, and some refuse a
// request without one. The challenge of pkce.h serves as the nonce, since no other sign-in has it.
namespace tavro {

// The address of an authorization request, with a nonce when its `scope` asks for "openid". One that it has already, as
// from a connector's definition, is replaced: it is the same for each sign-in, and would not tell them apart.
net::Url with_nonce(const net::Url& request, const std::string& challenge);

// False for tokens that were made for another sign-in. Some providers repeat no nonce: there the verifier alone proves
// whose the code is.
bool has_own_nonce(const TokenAnswer& answer, std::string_view verifier);

}  // namespace tavro
