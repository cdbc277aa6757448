#pragma once

#include <string>
#include <string_view>

#include "connections/secrets.h"
#include "definitions/connector.h"

namespace tavro {

// A connector's definition and the secrets of one connection, as they were at one moment. Read apart, an address could
// meet the secrets that were entered for another.
struct ConnectionSnapshot {
    Connector connector;
    std::string connection;
    ConnectorSecrets secrets;
    bool exists;  // the connection is among `connection_codes`

    const ConnectorSpec& spec() const { return connector.spec; }
    const AuthSpec& auth() const { return spec().auth; }
    // The value of the secret that this member of `auth` names.
    std::string auth_secret(std::string AuthSpec::*member) const { return secret_value(secrets, auth().*member); }
};

// Fails as `load_connector` does. Whoever needs more from the same moment opens a db::Transaction on the reader first.
ConnectionSnapshot read_connection(db::Connection& db, std::string_view connector, std::string_view connection);
ConnectionSnapshot read_connection(Store& store, std::string_view connector, std::string_view connection);

// A refresh token and a shared session change while the account stays the same. So the server's own entries are left
// out, and a shared session counts only by its owner.
ConnectorSecrets entered_secrets(const Connector& connector, ConnectorSecrets secrets);

// Tells why a connection that a person signs in at its provider cannot be used, and what the administrator does. Throws
// CredentialsRefused, or SignInOver where it was signed in.
[[noreturn]] void refuse_signed_out(const ConnectionSnapshot& snapshot);

// A digest of what a sign-in depends on: the way of signing in, where the token is sent, and the entered secrets.
Digest sign_in_basis(const ConnectionSnapshot& snapshot);

// Whether somebody else has signed in at the provider since. Where it never tells who, that counts as the same account.
bool has_another_account(db::Connection& db, const ConnectionSnapshot& snapshot);

// False once the connection was removed or has another account, the secrets that a person entered for it changed, or
// they belong to other addresses. What was learned with the snapshot's secrets must not be stored then.
bool still_current(db::Connection& db, const ConnectionSnapshot& snapshot);
void require_current(db::Connection& db, const ConnectionSnapshot& snapshot);
[[noreturn]] void refuse_outdated(const ConnectionSnapshot& snapshot);

// The connection's secrets as they are now, because another call may have replaced the snapshot's refresh token.
// Refuses a snapshot that is no longer current.
ConnectorSecrets current_secrets(db::Connection& db, const ConnectionSnapshot& snapshot);

// Stores the refresh token that a provider gave in place of the one that was `used`, also where other secrets of the
// connection have changed meanwhile. Refuses when the used one is no longer the stored one, so that a late answer never
// undoes a newer sign-in.
void save_replaced_refresh_token(Store& store, const ConnectionSnapshot& snapshot, const std::string& used,
                                 const std::string& given);

ConnectionKey connection_key(const Store& store, const ConnectionSnapshot& snapshot);

}  // namespace tavro
