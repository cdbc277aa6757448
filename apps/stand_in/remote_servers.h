#pragma once

#include "stand_in/call.h"

// What the vendor does for remote MCP servers: the way back from a sign-in, our client identity and the catalogue.
namespace tavro::stand_in {

net::Response remember_mcp_state(Call& call);
// Hands the browser's return down the relay connection of the account that announced its state.
net::Response pass_on_mcp_callback(Call& call);
net::Response client_metadata(Call& call);
// Serves `catalog.json` of the state folder: {copy_date, servers}. The file is read at every request.
net::Response mcp_catalog(Call& call);

}  // namespace tavro::stand_in
