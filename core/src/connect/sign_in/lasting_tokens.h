#pragma once

#include "connections/secrets.h"
#include "connections/token_cache.h"
#include "link/token_answer.h"

// What keeps a connection signed in after a restart: the refresh token or, where the provider gave none, the access
// token for as long as it is good.
namespace tavro {

// What of a token endpoint's answer to a new sign-in is stored.
ConnectorSecrets lasting_sign_in(const TokenAnswer& answer);
void forget_lasting_sign_in(db::Connection& db, std::string_view connector, std::string_view connection);

// The stored access token of a sign-in without a refresh token.
AccessToken stored_access_token(const ConnectorSecrets& secrets);

}  // namespace tavro
