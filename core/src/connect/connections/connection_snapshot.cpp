/*
 * Reads a connector's definition together with one connection's secrets, and later decides whether
 * a result obtained with them still fits what is stored. A caller takes a snapshot, works with it,
 * and passes it back before storing anything. The general check compares addresses, existence,
 * account and entered secrets, and the throwing variants build on it. Replacing a refresh token
 * uses a narrower test of its own, on that token alone.
 */
#include "connections/connection_snapshot.h"

#include <fmt/format.h>

#include "base/text.h"
#include "connections/connections.h"
#include "connections/failures.h"
#include "definitions/addresses.h"

namespace tavro {

namespace {

// Lets several reads see the same moment, also where the caller has a transaction already.
class OneMoment {
  public:
    // Inside a caller's transaction the optional stays empty, and that transaction already gives
    // the reads one view. This also lets functions that each open a moment call one another.
    explicit OneMoment(db::Connection& db) {
        if (!db.in_transaction()) transaction_.emplace(db);
    }

  private:
    std::optional<db::Transaction> transaction_;
};

}  // namespace

// The secrets come by value, so erasing works on a copy. For a session connector with an owner
// entry, that entry alone is the result; otherwise every name starting with "__" is dropped.
ConnectorSecrets entered_secrets(const Connector& connector, ConnectorSecrets secrets) {
    if (uses_session(connector.spec) && secrets.contains(kOwnerEntry)) return {*secrets.find(kOwnerEntry)};
    std::erase_if(secrets, [](const auto& entry) { return entry.first.starts_with("__"); });
    return secrets;
}

ConnectionSnapshot read_connection(db::Connection& db, std::string_view connector, std::string_view connection) {
    const OneMoment moment(db);
    // An unknown connection does not fail here but shows as `exists` being false. For a connector
    // with nothing stored, "default" counts as existing.
    return {.connector = load_connector(db, connector),
            .connection = std::string(connection),
            .secrets = connection_secrets(db, connector, connection),
            .exists = contains(connection_codes(db, connector), connection)};
}

ConnectionSnapshot read_connection(Store& store, std::string_view connector, std::string_view connection) {
    return read_connection(*store_reader(store), connector, connection);
}

void refuse_signed_out(const ConnectionSnapshot& snapshot) {
    const auto text = [&](std::string_view since_when) {
        return fmt::format(
            "connection '{}' of '{}' is not connected {}: the administrator clicks “Connect” in the console to authorize "
            "the account",
            snapshot.connection, snapshot.connector.name, since_when);
    };
    // A recorded end means that the connection was signed in once, which callers can tell by the
    // exception type.
    if (const auto end = sign_in_end(snapshot.secrets))
        throw SignInOver(text(fmt::format("any more, since its sign-in ended at {} UTC", *end)));
    throw CredentialsRefused(text("yet"));
}

Digest sign_in_basis(const ConnectionSnapshot& snapshot) {
    const auto& spec = snapshot.spec();
    return sha256(json_text(
        Json::array({*spec.auth.json, origin_of(spec.base_url.value_or("")), mcp_server_of(spec.mcp_url.value_or("")),
                     entered_secrets(snapshot.connector, snapshot.secrets)})));
}

bool has_another_account(db::Connection& db, const ConnectionSnapshot& snapshot) {
    const auto then = secret_value(snapshot.secrets, kSignedInAs);
    // Without a named account in the snapshot there is nothing to compare, so no change is
    // reported.
    if (then.empty() || then.starts_with(kNobodyNamed)) return false;
    const auto now = secret_value(connection_secrets(db, snapshot.connector.name, snapshot.connection), kSignedInAs);
    return !now.empty() && now != then;
}

bool still_current(db::Connection& db, const ConnectionSnapshot& snapshot) {
    const auto& name = snapshot.connector.name;
    const OneMoment moment(db);
    const auto connector = find_connector(db, name);
    // Both sides are filtered with the snapshot's connector, so that one rule decides which
    // entries count. A replaced refresh token therefore does not make the snapshot outdated.
    return connector && !sends_secrets_elsewhere(snapshot.connector.spec, connector->spec) &&
           contains(connection_codes(db, name), snapshot.connection) && !has_another_account(db, snapshot) &&
           entered_secrets(snapshot.connector, connection_secrets(db, name, snapshot.connection)) ==
               entered_secrets(snapshot.connector, snapshot.secrets);
}

void refuse_outdated(const ConnectionSnapshot& snapshot) {
    throw TemporaryFailure(
        fmt::format("the address or the secrets of connection '{}' of '{}' changed meanwhile: try again",
                    snapshot.connection, snapshot.connector.name));
}

void require_current(db::Connection& db, const ConnectionSnapshot& snapshot) {
    if (!still_current(db, snapshot)) refuse_outdated(snapshot);
}

ConnectorSecrets current_secrets(db::Connection& db, const ConnectionSnapshot& snapshot) {
    // Check and read share one moment; otherwise the secrets could change between them and the
    // caller would get some that were never checked.
    const OneMoment moment(db);
    require_current(db, snapshot);
    return connection_secrets(db, snapshot.connector.name, snapshot.connection);
}

void save_replaced_refresh_token(Store& store, const ConnectionSnapshot& snapshot, const std::string& used,
                                 const std::string& given) {
    const auto& connector = snapshot.connector.name;
    with_synced_writer(store, "system", [&](db::Connection& db) {
        // The comparison happens inside the write. If A was used but a newer sign-in has stored B,
        // the late answer C is refused and B stays.
        const auto stored = secret_value(connection_secrets(db, connector, snapshot.connection), kRefreshToken);
        if (stored != used) refuse_outdated(snapshot);
        connection_secrets_merge(db, connector, snapshot.connection, {{kRefreshToken, given}});
    });
}

ConnectionKey connection_key(const Store& store, const ConnectionSnapshot& snapshot) {
    return {store.workspace(), snapshot.connector.name, snapshot.connection};
}

}  // namespace tavro
