/*
 * Keeps unfinished browser sign-ins in one table and the client of each authorization server in
 * another, and judges each by the other. An unfinished sign-in hides the stored client with the
 * same issuer and id, and a client row with an empty id marks a server where a client has to be
 * registered. A sign-in is saved under the hash of its state and taken by that hash, which removes
 * it and so frees the client for reuse.
 */
#include "remote_mcp/pending_sign_ins.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <algorithm>

#include "base/text.h"
#include "base/time.h"
#include "db/stored_times.h"
#include "remote_mcp/server_connector.h"

namespace tavro {

namespace {

// A row without a client tells that this server's clients are registered there.
constexpr const char* kRegisterAt =
    "INSERT INTO _tavro_mcp_clients(issuer, client_id) VALUES(?,'') "
    "ON CONFLICT(issuer) DO UPDATE SET client_id='', client_secret=NULL";

}  // namespace

void save_mcp_oauth_state(Store& store, std::string_view state_hash, const McpOAuthState& pending) {
    const auto& grant = pending.grant;
    const auto over = sql::is_over("datetime(expires,'unixepoch')", fmt::format("'{} seconds'", kSignInSeconds));
    with_writer(store, "system", [&](db::Connection& db) {
        // A sign-in by our identity document that never came back tells against the document for good.
        db.run(
            "INSERT OR IGNORE INTO _tavro_mcp_clients(issuer, client_id) SELECT issuer, '' FROM _tavro_mcp_oauth_states "
            "WHERE client_id LIKE 'https://%' AND " +
            over);
        // This must follow the insert above, which reads the expired rows that are deleted here. A
        // row whose issuer and client id are those of a stored client stays, since it keeps
        // read_mcp_client from giving that client out.
        db.run("DELETE FROM _tavro_mcp_oauth_states WHERE " + over +
               " AND (issuer, client_id) NOT IN (SELECT issuer, client_id FROM _tavro_mcp_clients)");
        db.run(
            "INSERT OR REPLACE INTO _tavro_mcp_oauth_states(state_hash, url, connector, issuer, verifier, client_id, "
            "client_secret, resource, token_endpoint, iss_param, expires, revocation_endpoint, scopes) "
            "VALUES(?,?,?,?,?,?,nullif(?,''),?,?,?,?,?,?)",
            state_hash, pending.url, mcp_connector_name(db, pending.url), grant.issuer, pending.verifier,
            grant.client_id, grant.client_secret, grant.resource, grant.token_endpoint, pending.iss_param,
            unix_seconds() + kSignInSeconds, grant.revocation_endpoint, join(pending.scopes, " "));
    });
}

bool knows_mcp_oauth_state(Store& store, std::string_view state_hash) {
    return store_reader(store)->count("SELECT count(*) FROM _tavro_mcp_oauth_states WHERE state_hash=?", state_hash) >
           0;
}

std::optional<McpOAuthState> take_mcp_oauth_state(Store& store, std::string_view state_hash) {
    // Anybody may send a state, so an unknown one must not keep the writer busy.
    if (!knows_mcp_oauth_state(store, state_hash)) return std::nullopt;
    // The statement reads and removes at once, so when two callers with one state both pass the
    // check above, the later one finds no row and gets nothing.
    return with_writer(store, "system", [&](db::Connection& db) {
        std::optional<McpOAuthState> pending;
        for (auto& row : db.query("DELETE FROM _tavro_mcp_oauth_states WHERE state_hash=? RETURNING url, verifier, "
                                  "client_id, client_secret, issuer, token_endpoint, resource, revocation_endpoint, "
                                  "iss_param, scopes, expires",
                                  state_hash)) {
            // Columns go by position, so a change to the RETURNING list must be followed here.
            const McpGrant grant{row.text(2), row.text(3), row.text(4), row.text(5), row.text(6), row.text(7)};
            pending = {row.text(0), row.text(1), grant, row.integer(8) != 0, split(row.text(9), ' '), row.integer(10)};
        }
        return pending;
    });
}

void cancel_mcp_sign_ins(Store& store, std::string_view address) {
    with_writer(store, "system", [&](db::Connection& db) {
        // This reaches every pending sign-in of the connector. take_mcp_oauth_state still returns
        // such a row, and its caller can tell the cancel by the empty verifier.
        db.run("UPDATE _tavro_mcp_oauth_states SET verifier='' WHERE connector=?", mcp_connector_name(db, address));
    });
}

std::optional<RegisteredClient> read_mcp_client(Store& store, std::string_view issuer,
                                                const std::vector<std::string>& wanted) {
    auto db = store_reader(store);
    for (auto& row : db->query(
             "SELECT client_id, client_secret, coalesce(wanted, scopes), scopes FROM _tavro_mcp_clients WHERE issuer=? "
             "AND client_id<>'' AND (issuer, client_id) NOT IN (SELECT issuer, client_id FROM _tavro_mcp_oauth_states)",
             issuer)) {
        RegisteredClient client{{row.text(0), row.text(1)}, split(row.text(2), ' '), split(row.text(3), ' ')};
        // The test is against the scopes asked for at registration, not those granted. A client
        // registered for "read write" and granted "read" still serves a wish for "write", but not
        // one for "admin".
        if (std::ranges::all_of(wanted, [&](const auto& scope) { return contains(client.wanted, scope); }))
            return client;
    }
    return std::nullopt;
}

// Replaces the issuer's whole row, an empty-id mark included. Unfinished sign-ins with a former id
// do not hide the new client.
void save_mcp_client(Store& store, std::string_view issuer, const RegisteredClient& client) {
    with_writer(store, "system", [&](db::Connection& db) {
        db.run(
            "INSERT OR REPLACE INTO _tavro_mcp_clients(issuer, client_id, client_secret, wanted, scopes) "
            "VALUES(?,?,nullif(?,''),?,?)",
            issuer, client.identity.id, client.identity.secret, join(client.wanted, " "), join(client.scopes, " "));
    });
}

// One client row for the issuer is enough for a no, even with an empty id, and so is one
// unfinished sign-in with this document.
bool reads_client_document(Store& store, std::string_view issuer, std::string_view document) {
    constexpr const char* kSignsAgainst =
        "SELECT (SELECT count(*) FROM _tavro_mcp_clients WHERE issuer=?1) + "
        "(SELECT count(*) FROM _tavro_mcp_oauth_states WHERE issuer=?1 AND client_id=?2)";
    return document.starts_with("https://") && store_reader(store)->count(kSignsAgainst, issuer, document) == 0;
}

// Empties the id but keeps the row, because the row is what makes reads_client_document say no. An
// issuer without a row gets none here.
void delete_mcp_client(db::Connection& db, std::string_view issuer) {
    db.run("UPDATE _tavro_mcp_clients SET client_id='', client_secret=NULL WHERE issuer=?", issuer);
}

void forget_mcp_client(Store& store, std::string_view issuer) try {
    with_writer(store, "system", [&](db::Connection& db) { delete_mcp_client(db, issuer); });
} catch (const db::Error& error) {
    spdlog::warn("the client at an authorization server is not forgotten: {}", error.what());
}

void forget_unknown_client(Store& store, std::string_view issuer, GrantRefusal refusal) try {
    if (refusal != GrantRefusal::unknown_client) return;
    // Unlike delete_mcp_client, this adds a row where there was none, as after a sign-in by
    // document, so that the document is not offered there again.
    with_writer(store, "system", [&](db::Connection& db) { db.run(kRegisterAt, issuer); });
} catch (const db::Error& error) {
    spdlog::warn("the client at an authorization server is not forgotten: {}", error.what());
}

}  // namespace tavro
