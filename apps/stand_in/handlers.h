#pragma once

#include "stand_in/call.h"

namespace tavro::stand_in {

// Finds the request's route, checks its token and runs its handler, which is one of those below.
net::Response answer(StandIn& service, const net::Request& request);

// accounts.cpp: signing in with an authorization code and PKCE, and refresh tokens that are good once.
//
// Whose access token the request carries. Refuses an unknown or expired one with 401.
std::string bearer_account(const Call& call);
net::Response register_client(Call& call);
net::Response authorize(Call& call);
net::Response issue_tokens(Call& call);
net::Response describe_account(Call& call);
net::Response log_out(Call& call);

// shares.cpp: the account's halves of the keys of protected data. A share leaves only through a browser's unlock.
net::Response put_share(Call& call);
net::Response share_exists(Call& call);
net::Response delete_share(Call& call);
net::Response begin_unlock(Call& call);
net::Response release_share(Call& call);

// workspaces.cpp: the list of an account's workspaces. Their data stays on the person's machine.
net::Response list_workspaces(Call& call);
net::Response create_workspace(Call& call);
net::Response set_sign_in_domain(Call& call);

// remote_servers.cpp: what the vendor does for remote MCP servers.
net::Response remember_mcp_state(Call& call);
// Hands the browser's return down the relay connection of the account that announced its state.
net::Response pass_on_mcp_callback(Call& call);
net::Response client_metadata(Call& call);
// Serves `catalog.json` of the state folder: {copy_date, servers}. The file is read at every request.
net::Response mcp_catalog(Call& call);

// registry.cpp: the store of connectors. A server files a draft, a person publishes it on its page, and anybody fetches
// the package.
net::Response file_draft(Call& call);
net::Response show_draft(Call& call);
net::Response publish_draft(Call& call);
net::Response published_package(Call& call);

}  // namespace tavro::stand_in
