/*
 * Answers from the database how far a session's connector has come: whether its definition can be
 * used, whether its secrets are complete, and which streams still need a good dry run. Nothing
 * here writes.
 */
#include "builder/built_connector.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/json_view.h"
#include "base/text.h"
#include "connections/connections.h"

namespace tavro {

namespace {

constexpr std::size_t kLongestTableName = 41;

}  // namespace

std::optional<Connector> built_connector(db::Connection& db, std::string_view name) {
    auto connector = find_connector(db, name);
    if (connector && connector->spec.is_null()) return std::nullopt;
    return connector;
}

// A connector name of 30 characters leaves 10 for the entity: 41 less 30 and the underscore.
std::string entity_table(std::string_view connector, std::string_view entity) {
    return std::string(first_chars(fmt::format("{}_{}", connector, entity), kLongestTableName));
}

ConnectorSecrets builder_secrets(db::Connection& db, std::string_view connector) {
    return connection_secrets(db, connector, default_connection(db, connector));
}

std::vector<std::string> streams_without_clean_dry_run(db::Connection& db, std::string_view connector,
                                                       std::vector<std::string> streams) {
    std::erase_if(streams, [&](const std::string& stream) {
        // The outcome is compared in the result, not in the `WHERE`: with an ok run 7 and a failed
        // run 8 the row is run 8 and the stream stays in the list, where a filter would have found
        // run 7.
        return db.count(
                   "SELECT r.status='ok' AND r.version=c.version FROM _tavro_connector_runs r "
                   "JOIN _tavro_connectors c ON c.name=r.connector "
                   "WHERE r.connector=? AND r.stream=? AND r.dry_run=1 ORDER BY r.id DESC LIMIT 1",
                   connector, stream) == 1;
    });
    return streams;
}

bool builder_secrets_complete(db::Connection& db, std::string_view name) {
    const auto connector = built_connector(db, name);
    if (!connector) return false;
    const auto& spec = connector->spec;
    if (sign_in_kind(spec) == SignInKind::none) return true;
    const auto stored = builder_secrets(db, name);
    // A missing secret holds the session back only if it is not optional.
    return std::ranges::all_of(spec.secrets, [&](const SecretSpec& secret) {
        return stored.contains(secret.name) || is_optional_secret(spec, secret.name);
    });
}

}  // namespace tavro
