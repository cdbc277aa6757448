#include "connectors/connection_snapshot.h"

#include "base/text.h"
#include "connectors/connections.h"
#include "connectors/secret_binding.h"
#include "net/url.h"

namespace tavro {

namespace {

// The server's own entries are left out: a refresh token changes while the sign-in stays the same.
ConnectorSecrets entered_secrets(ConnectorSecrets secrets) {
    std::erase_if(secrets, [](const auto& entry) { return entry.first.starts_with("__"); });
    return secrets;
}

std::string origin_of(const std::string& address) {
    const auto url = net::Url::parse(address);
    return url ? url->origin() : address;
}

}  // namespace

ConnectionSnapshot read_connection(db::Connection& db, std::string_view connector, std::string_view connection) {
    std::optional<db::Transaction> one_moment;
    if (!db.in_transaction()) one_moment.emplace(db);
    return {.connector = load_connector(db, connector),
            .connection = std::string(connection),
            .secrets = connection_secrets(db, connector, connection),
            .exists = contains(connection_codes(db, connector), connection)};
}

ConnectionSnapshot read_connection(Store& store, std::string_view connector, std::string_view connection) {
    return read_connection(*store_reader(store), connector, connection);
}

Digest sign_in_basis(const ConnectionSnapshot& snapshot) {
    const auto spec = snapshot.spec();
    return sha256(json_text(Json::array({spec.json("auth"), origin_of(spec.text("base_url")),
                                         origin_of(spec.text("mcp_url")), entered_secrets(snapshot.secrets)})));
}

bool still_current(db::Connection& db, const ConnectionSnapshot& snapshot) {
    const auto& name = snapshot.connector.name;
    std::optional<db::Transaction> one_moment;
    if (!db.in_transaction()) one_moment.emplace(db);
    const auto connector = find_connector(db, name);
    return connector && !sends_secrets_elsewhere(snapshot.connector.spec, connector->spec) &&
           contains(connection_codes(db, name), snapshot.connection) &&
           entered_secrets(connection_secrets(db, name, snapshot.connection)) == entered_secrets(snapshot.secrets);
}

}  // namespace tavro
