#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "remote_mcp/refusals.h"
#include "remote_mcp/tokens.h"
#include "store/store.h"

// What a sign-in to a remote MCP server keeps while the person is in the browser, and the clients that were registered
// for such sign-ins.
namespace tavro {

inline constexpr std::int64_t kSignInSeconds = 600;

struct McpOAuthState {
    std::string url;       // the server's address as the person gave it
    std::string verifier;  // empty once the person has cancelled
    McpGrant grant;
    bool iss_param;
    std::vector<std::string> scopes;  // those that the provider was asked for
    std::int64_t expires = 0;         // Unix seconds, set by the save
};

// Also removes the sign-ins that have expired, unless they still tell against the stored client.
void save_mcp_oauth_state(Store& store, std::string_view state_hash, const McpOAuthState& pending);
bool knows_mcp_oauth_state(Store& store, std::string_view state_hash);
// Gives it once only, expired or not.
std::optional<McpOAuthState> take_mcp_oauth_state(Store& store, std::string_view state_hash);

// The person gives up what they have begun at this server. A page that is still open in their browser then connects
// nothing. The sign-in stays stored, because it may tell against the client.
void cancel_mcp_sign_ins(Store& store, std::string_view address);

struct RegisteredClient {
    TokenClient identity;
    std::vector<std::string> wanted;  // scopes, when it was registered
    std::vector<std::string> scopes;  // those of them for which the authorization server lets it ask
};

// One for each authorization server. It is absent while one of its sign-ins has not come back: a server that has lost a
// client says so on a page of its own, and never sends the browser back. So it is when other scopes are wanted than
// when the client was registered.
std::optional<RegisteredClient> read_mcp_client(Store& store, std::string_view issuer,
                                                const std::vector<std::string>& wanted);
void save_mcp_client(Store& store, std::string_view issuer, const RegisteredClient& client);

// Whether the authorization server may be able to read our client-identity document, which must have an https address
// by the standard. One that cannot never sends the browser back either, and has had a registered client ever since.
bool reads_client_document(Store& store, std::string_view issuer, std::string_view document);

// The next sign-in then registers anew.
void delete_mcp_client(db::Connection& db, std::string_view issuer);
// These two never fail. The second is for a client that the authorization server refused as unknown, and does nothing
// after another refusal. A client that was our identity document gives way to a registered one.
void forget_mcp_client(Store& store, std::string_view issuer);
void forget_unknown_client(Store& store, std::string_view issuer, GrantRefusal refusal);

}  // namespace tavro
