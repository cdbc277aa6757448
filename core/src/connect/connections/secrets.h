#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "catalog/connector_spec.h"
#include "connections/token_cache.h"
#include "db/connection.h"
#include "link/token_answer.h"

// The stored secrets of connections. No other file reads their values from the database.
namespace tavro {

// The secrets of one connection by name.
using ConnectorSecrets = std::map<std::string, std::string, std::less<>>;

// The server's own entries among them. No declared secret's name begins with "__".
inline constexpr const char *kRefreshToken = "__refresh_token", *kClientId = "__client_id",
                            *kClientSecret = "__client_secret";
// An access token that came without a refresh token, until when it is good, as "2027-01-31 09:30" in UTC, and from when
// people are told that this end is near. Not every provider tells the end.
inline constexpr const char *kAccessToken = "__access_token", *kAccessEnd = "__access_end",
                            *kAccessEndNears = "__access_end_nears";
// Who has signed in, by the provider's own ID. Where the provider does not tell it, the text begins with kNobodyNamed
// and is another one after each sign-in.
inline constexpr const char* kSignedInAs = "__signed_in_as";
inline constexpr char kNobodyNamed = '?';
// Where the token endpoint takes the client's secret (link/token_client.h).
inline constexpr const char* kClientMethod = "__client_method";
// The lane of a session connector, and the person who shared its session.
inline constexpr const char *kLaneEntry = "__lane", *kOwnerEntry = "__owner";
// The servers of a sign-in.
inline constexpr const char *kIssuer = "__issuer", *kResource = "__resource", *kTokenEndpoint = "__token_endpoint",
                            *kRevocationEndpoint = "__revocation_endpoint";
// These are no secrets. Masking them would spoil records.
inline constexpr std::string_view kOpenEntries[] = {kLaneEntry,     kOwnerEntry,         kIssuer,    kResource,
                                                    kTokenEndpoint, kRevocationEndpoint, kAccessEnd, kAccessEndNears,
                                                    kClientMethod,  kSignedInAs};

// Empty when the connection has none.
ConnectorSecrets connection_secrets(db::Connection& db, std::string_view connector, std::string_view connection);

// The empty text when there is no such secret.
std::string secret_value(const ConnectorSecrets& secrets, std::string_view name);

// Adds or replaces the given secrets and keeps the others. Refuses one that no request could carry. Gives all of them.
ConnectorSecrets connection_secrets_merge(db::Connection& db, std::string_view connector, std::string_view connection,
                                          const ConnectorSecrets& given);

void connection_secrets_delete(db::Connection& db, std::string_view connector, std::string_view connection);

// False when none of these was stored.
bool connection_secrets_remove(db::Connection& db, std::string_view connector, std::string_view connection,
                               const std::vector<std::string>& names);

// The secrets that the definition's `auth` needs and that are not among these. A session needs none.
std::vector<std::string> missing_secrets(const ConnectorSpec& spec, const ConnectorSecrets& secrets);

// Whether a person shares a session, for a connector that uses one.
bool holds_session(const ConnectorSpec& spec, const ConnectorSecrets& secrets);
// Whether a person has signed in at the provider, and that still holds.
bool holds_sign_in(const ConnectorSecrets& secrets);
// Until when it holds, where it ends by itself.
std::optional<std::string> sign_in_end(const ConnectorSecrets& secrets);
// Goes on after "connected"; empty where it does not end by itself.
std::string sign_in_end_text(const ConnectorSecrets& secrets);
// What of a token endpoint's answer to a new sign-in keeps the connection signed in after a restart: the refresh token
// or, where the provider gave none, the access token for as long as it is good.
ConnectorSecrets lasting_sign_in(const TokenAnswer& answer);
void forget_lasting_sign_in(db::Connection& db, std::string_view connector, std::string_view connection);
// That access token.
AccessToken stored_access_token(const ConnectorSecrets& secrets);
// For the health report: what a person does about each sign-in that ends soon, or has ended.
std::vector<std::string> ending_sign_ins(db::Connection& db);

// No secret is missing, and a sign-in or a session that the definition needs is stored. For a sign-in to a remote MCP
// server, which may have left no refresh token, a good access token in the cache is enough.
bool is_connected(TokenCache& tokens, const ConnectionKey& key, const ConnectorSpec& spec,
                  const ConnectorSecrets& secrets);

}  // namespace tavro
