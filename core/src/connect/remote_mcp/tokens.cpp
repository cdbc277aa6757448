#include "remote_mcp/tokens.h"

#include <spdlog/spdlog.h>

#include "connections/connection_changes.h"
#include "definitions/whole_sight.h"
#include "remote_mcp/auth_requests.h"
#include "remote_mcp/pending_sign_ins.h"
#include "remote_mcp/server_connector.h"
#include "remote_mcp/state.h"

namespace tavro {

namespace {

constexpr std::chrono::seconds kRevocationLimit{5};

constexpr std::pair<const char*, std::string McpGrant::*> kGrantSecrets[] = {
    {kClientId, &McpGrant::client_id},
    {kClientSecret, &McpGrant::client_secret},
    {kIssuer, &McpGrant::issuer},
    {kTokenEndpoint, &McpGrant::token_endpoint},
    {kResource, &McpGrant::resource},
    {kRevocationEndpoint, &McpGrant::revocation_endpoint},
    {kClientMethod, &McpGrant::client_method},
};

McpGrant grant_in(const ConnectorSecrets& secrets) {
    McpGrant grant;
    for (const auto& [name, text] : kGrantSecrets) grant.*text = secret_value(secrets, name);
    return grant;
}

// Each is empty when the answer lacks it.
AccessToken tokens_in(const TokenAnswer& answer) {
    return {answer.access_token, answer.usable_until(), answer.refresh_token};
}

// The token's value is empty when the provider refuses for good.
AccessToken refresh_grant(const AuthClient& client, Store& store, const McpGrant& grant,
                          const std::string& refresh_token) {
    if (refresh_token.empty() || grant.token_endpoint.empty() || grant.client_id.empty()) return {};
    net::FormFields fields = {{"grant_type", "refresh_token"}, {"refresh_token", refresh_token}};
    if (!grant.resource.empty()) fields.emplace_back("resource", grant.resource);
    auto identity = grant.client();
    try {
        const Json answer = client.provider_token_request(grant.token_endpoint, fields, identity);
        return tokens_in(read_token_answer(answer));
    } catch (const GrantRefused& refused) {
        if (refused.refusal == GrantRefusal::passing) throw;
        forget_unknown_client(store, grant.issuer, refused.refusal);
        return {};
    }
}

// A refused token is gone, so that the connection counts as signed out until the person has signed in again.
void end_refused_sign_in(Store& store, const ConnectionSnapshot& connection) {
    with_writer(store, "system", [&](db::Connection& db) {
        if (!still_current(db, connection)) return;
        forget_lasting_sign_in(db, connection.connector.name, connection.connection);
        McpState(db, connection.connector.name, connection.connection).apply(McpEvent::needs_sign_in);
    });
}

AccessToken refresh(const AuthClient& client, RefreshTokens& tokens, Store& store, const ConnectionSnapshot& connection,
                    const std::string& refused) {
    const auto secrets = current_secrets(*store_reader(store), connection);
    const auto stored = secret_value(secrets, kRefreshToken);
    if (stored.empty() && holds_sign_in(secrets) && secret_value(secrets, kAccessToken) != refused)
        return stored_access_token(secrets);
    auto token =
        refresh_grant(client, store, grant_in(secrets), tokens.newest(connection_key(store, connection), stored));
    if (token.value.empty()) {
        // This happens within the turn, so that it cannot undo a new sign-in.
        end_refused_sign_in(store, connection);
        throw SignInAgain();
    }
    tokens.replace(store, connection, stored, token.refresh_token);
    return token;
}

void store_sign_in(db::Connection& db, const ConnectionSnapshot& connection, const McpGrant& grant,
                   const TokenAnswer& tokens) {
    forget_lasting_sign_in(db, connection.connector.name, connection.connection);
    auto secrets = current_secrets(db, connection);
    secrets.merge(lasting_sign_in(tokens));
    for (const auto& [name, text] : kGrantSecrets) secrets[name] = grant.*text;
    std::erase_if(secrets, [](const auto& secret) { return secret.second.empty(); });
    connection_secrets_delete(db, connection.connector.name, connection.connection);
    save_entered_secrets(db, connection.connector, connection.connection, secrets);
    McpState(db, connection.connector.name, connection.connection).apply(McpEvent::signed_in);
}

// Of the tokens, only the one that keeps the connection signed in.
bool revoke(const AuthClient& client, const ConnectorSecrets& secrets) {
    const auto grant = grant_in(secrets);
    const bool refreshes = secrets.contains(kRefreshToken);
    const auto token = secret_value(secrets, refreshes ? kRefreshToken : kAccessToken);
    if (token.empty() || grant.revocation_endpoint.empty()) return false;
    auto identity = grant.client();
    try {
        const net::FormFields fields = {{"token", token},
                                        {"token_type_hint", refreshes ? "refresh_token" : "access_token"}};
        return client.post_as_client(grant.revocation_endpoint, fields, identity, kRevocationLimit).accepted();
    } catch (const Error& error) {
        spdlog::debug("a sign-in is not revoked: {}", error.what());
        return false;
    }
}

// Tells whether the provider revoked the token.
bool disconnect(const AuthClient& client, Store& store, const std::string& address) {
    const auto connection = mcp_server_connection(store, address);
    if (!connection) return false;
    const bool revoked = revoke(client, connection->secrets);
    with_writer(store, "system", [&](db::Connection& db) {
        if (connection->exists) require_current(db, *connection);
        connection_secrets_delete(db, connection->connector.name, connection->connection);
        delete_mcp_client(db, grant_in(connection->secrets).issuer);
        McpState(db, connection->connector.name, connection->connection).apply(McpEvent::disconnected);
    });
    return revoked;
}

}  // namespace

AccessToken oauth_refresh_token(net::HttpClient& http, LiveConnectors& live, Store& store,
                                const ConnectionSnapshot& connection, std::optional<std::string_view> refused,
                                const std::stop_token& cancel) {
    const auto request = [&http, &live, &store, connection,
                          old = std::string(refused.value_or(""))](std::stop_token cut) {
        return refresh({http, std::move(cut)}, live.refresh_tokens, store, connection, old);
    };
    return live.tokens.token({connection_key(store, connection), sign_in_basis(connection), request}, refused, cancel);
}

void save_sign_in(LiveConnectors& live, Store& store, const ConnectionSnapshot& connection, const McpGrant& grant,
                  const TokenAnswer& tokens, const std::stop_token& cancel) {
    const auto request = [&store, connection, grant, tokens](std::stop_token) {
        with_synced_writer(store, "system", [&](db::Connection& db) { store_sign_in(db, connection, grant, tokens); });
        return tokens_in(tokens);
    };
    live.tokens.renew({connection_key(store, connection), sign_in_basis(connection), request}, cancel);
}

Json disconnect_mcp_server(net::HttpClient& http, LiveConnectors& live, const Caller& caller, std::string_view address,
                           const std::stop_token& cancel) {
    require_manager(caller.person);
    Store& store = caller.store;
    const auto revoked = std::make_shared<bool>(false);
    if (const auto connection = mcp_server_connection(store, address)) {
        require_connector_manager(caller, connection->connector.name);
        const auto end = [&http, &store, own = std::string(address), revoked](std::stop_token cut) {
            *revoked = disconnect({http, std::move(cut)}, store, own);
        };
        live.tokens.end_sign_in(connection_key(store, *connection), end, cancel);
    }
    return {{"disconnected", true}, {"revoked_at_provider", *revoked}};
}

bool has_mcp_sign_in(const ConnectionSnapshot& connection) {
    return sign_in_kind(connection.spec()) == SignInKind::mcp_oauth && !grant_in(connection.secrets).client_id.empty();
}

}  // namespace tavro
