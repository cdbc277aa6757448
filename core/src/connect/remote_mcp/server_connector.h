#pragma once

#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "connectors/connection_snapshot.h"
#include "connectors/live_connectors.h"
#include "policy/caller.h"

// The connector that the window keeps for a remote MCP server. Its name is made from the host alone, so several servers
// may have the same one: a connector belongs to an address only when its `mcp_url` has that scheme, host and port.
namespace tavro {

// Lower-case ASCII letters and digits with single "_" between them, beginning with a letter.
std::string identifier_from_text(std::string_view text, std::size_t longest);

std::string mcp_connector_name(std::string_view address);

// The connection "default" of the connector that belongs to the address; absent when none does.
std::optional<ConnectionSnapshot> mcp_server_connection(Store& store, std::string_view address);

// The connector that has the address's name, or nothing while that name is free. Refuses one that does not belong to
// the address.
std::optional<Connector> claim_mcp_connector(Store& store, std::string_view address);
// The same, but it also refuses a connector with another path, whose streams would read another server.
std::optional<Connector> mcp_connector_reading(Store& store, std::string_view address);
// Only that refusal, for who does not need the connector.
void require_no_other_address(Store& store, std::string_view address);
// "the connector '<name>' already reads another address"
[[noreturn]] void refuse_other_address(std::string_view connector);

// Whether that connector has a sign-in from the window: a good access token or a stored refresh token.
bool mcp_signed_in(TokenCache& tokens, Store& store, std::string_view address);

// The `secrets` and `auth` of a definition for a server that takes that token; for an empty one, that needs nothing.
Json mcp_token_members(std::string_view token);
// Stores the token, unless it is empty, for the connector that reads the address.
void store_mcp_token(LiveConnectors& live, Store& store, std::string_view address, const std::string& token);

// Who defines and runs the window's connectors.
Caller local_owner(Store& store);

// Makes the connector, or gives the one of the same origin this address and the sign-in "mcp_oauth".
void mcp_connector_from_sign_in(LiveConnectors& live, Store& store, const std::string& address, std::stop_token cancel);

// Connects a server that takes a token, which is stored, or that needs nothing (the token is empty). Nothing is sent to
// the server. A connector with another path is refused until it is disconnected.
void keep_mcp_server(LiveConnectors& live, Store& store, const std::string& address, const std::string& token,
                     std::stop_token cancel);

// {connections: [{id, url, name, state, last_read_at, last_ok_at, sentence}]} of the connectors made in these two ways.
Json mcp_connectors_overview(Store& store);

}  // namespace tavro
