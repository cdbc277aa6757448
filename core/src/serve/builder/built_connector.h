#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "connectors/connector.h"

// What the builder asks about the connector of a session, which may not exist yet.
namespace tavro {

// Absent also when its stored definition is damaged.
std::optional<Connector> built_connector(db::Connection& db, std::string_view name);

// "<connector>_<entity>", cut to the longest name that a table can have.
std::string entity_table(std::string_view connector, std::string_view entity);

// Those that have a value in any of its connections.
std::set<std::string> stored_secret_names(db::Connection& db, std::string_view connector);

// The connector exists, and needs no secret or has all that it declares.
bool builder_secrets_complete(db::Connection& db, std::string_view name);

}  // namespace tavro
