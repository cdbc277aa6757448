#pragma once

#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "connections/connection_snapshot.h"
#include "policy/caller.h"
#include "sign_in/live_connectors.h"

// The connector that the window keeps for a remote MCP server. Each server, told by its whole address, has its own.
namespace tavro {

// Lower-case ASCII letters and digits with single "_" between them, beginning with a letter.
std::string identifier_from_text(std::string_view text, std::size_t longest);

// Absent when the server has none.
std::optional<Connector> find_mcp_connector(db::Connection& db, std::string_view address);
// The name of that connector, or of the one to make. It is made from the host, and numbered where that name is taken.
std::string mcp_connector_name(db::Connection& db, std::string_view address);

// The connection "default" of the server's connector; absent when there is none.
std::optional<ConnectionSnapshot> mcp_server_connection(Store& store, std::string_view address);

// Whether the server's connector has a sign-in from the window that serves: a good access token or a stored refresh
// token, to which the server gave all that was asked for.
bool mcp_signed_in(TokenCache& tokens, Store& store, std::string_view address);

// The `secrets` and `auth` of a definition for a server that takes that token; for an empty one, that needs nothing.
Json mcp_token_members(std::string_view token);
// Stores the token, unless it is empty, for the connector that reads the address.
void save_mcp_token(LiveConnectors& live, Store& store, std::string_view address, const std::string& token);

// Who defines and runs the window's connectors.
Caller local_owner(Store& store);

// Makes the server's connector, or gives the one that it has the sign-in "mcp_oauth".
void mcp_connector_from_sign_in(LiveConnectors& live, Store& store, const std::string& address, std::stop_token cancel);

// Connects a server that takes a token, which is stored, or that needs nothing (the token is empty). Nothing is sent to
// the server. Gives the connector's name.
std::string keep_mcp_server(LiveConnectors& live, Store& store, const std::string& address, const std::string& token,
                            std::stop_token cancel);

// Whether a person has connected the server in this workspace, and not disconnected it since.
bool is_mcp_server_in_use(Store& store, std::string_view address);

// The `mcp_tool_questions` that the caller may answer.
Json mcp_questions_for(const Caller& caller);

// {connections: [{id, url, name, state, last_read_at, last_ok_at, sentence}], questions} of the connectors made in
// these two ways. The questions are those of all connectors. Needs `read`.
Json mcp_connectors_overview(const Caller& caller);

}  // namespace tavro
