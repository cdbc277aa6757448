#pragma once

#include "stand_in/call.h"

// Signing in: authorization code with PKCE, and refresh tokens that are good once.
namespace tavro::stand_in {

// Whose access token the request carries. Refuses an unknown or expired one with 401.
std::string bearer_account(const Call& call);

net::Response register_client(Call& call);
net::Response authorize(Call& call);
net::Response issue_tokens(Call& call);
net::Response describe_account(Call& call);
net::Response log_out(Call& call);

}  // namespace tavro::stand_in
