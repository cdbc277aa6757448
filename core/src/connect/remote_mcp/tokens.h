#pragma once

#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/error.h"
#include "connections/connection_snapshot.h"
#include "link/token_answer.h"
#include "link/token_client.h"
#include "net/client.h"
#include "policy/caller.h"
#include "sign_in/live_connectors.h"

// The tokens of a sign-in to a remote MCP server. What outlives a restart stands among the connection's secrets
// (`lasting_sign_in`), the access token in the cache. Refresh, sign-in and disconnect take the connection's turn
// in the cache, so none undoes another.
namespace tavro {

// The connection gets no token until the person signs in again. Its stored state says so by now.
class SignInAgain : public Error {
  public:
    SignInAgain() : Error("the sign-in has ended") {}
};

// What a later refresh or revocation needs. A text that the sign-in lacks is empty.
struct McpGrant {
    std::string client_id;
    std::string client_secret;
    std::string issuer;
    std::string token_endpoint;
    std::string resource;
    std::string revocation_endpoint;
    std::string client_method = {};

    TokenClient client() const { return {client_id, client_secret, client_method}; }
};

// The cached or stored access token, unless it is the one that the server just `refused`, or a new one for the refresh
// token. Every Error but SignInAgain may pass by itself.
AccessToken oauth_refresh_token(net::HttpClient& http, LiveConnectors& live, Store& store,
                                const ConnectionSnapshot& connection, std::optional<std::string_view> refused,
                                const std::stop_token& cancel);

// Replaces the whole of the connection's earlier sign-in, and records that it is signed in.
void save_sign_in(LiveConnectors& live, Store& store, const ConnectionSnapshot& connection, const McpGrant& grant,
                  const TokenAnswer& tokens, const std::stop_token& cancel);

// For a person who manages the workspace. Revokes the refresh token where the provider offers that, and deletes the
// secrets of the address's connection. The next sign-in registers anew. The connector and its tables stay. Answers
// {disconnected, revoked_at_provider}.
Json disconnect_mcp_server(net::HttpClient& http, LiveConnectors& live, const Caller& caller, std::string_view address,
                           const std::stop_token& cancel);

// True from a sign-in until a disconnect, also when its tokens have lapsed.
bool has_mcp_sign_in(const ConnectionSnapshot& connection);

}  // namespace tavro
