#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "connections/secrets.h"
#include "definitions/connector.h"

// What the builder asks about the connector of a session, which may not exist yet.
namespace tavro {

// Absent also when its stored definition is damaged.
std::optional<Connector> built_connector(db::Connection& db, std::string_view name);

// "<connector>_<entity>", cut to the longest name that a table can have.
std::string entity_table(std::string_view connector, std::string_view entity);

// Those of its default connection, with which a session reads.
ConnectorSecrets builder_secrets(db::Connection& db, std::string_view connector);

// Those of the streams whose newest dry run did not end "ok", or tried another version of the connector.
std::vector<std::string> streams_without_clean_dry_run(db::Connection& db, std::string_view connector,
                                                       std::vector<std::string> streams);

// The connector exists, and needs no secret or has all that it declares.
bool builder_secrets_complete(db::Connection& db, std::string_view name);

}  // namespace tavro
