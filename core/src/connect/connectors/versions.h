#pragma once

#include <stop_token>
#include <string_view>

#include "db/connection.h"
#include "definitions/connector.h"
#include "policy/sight.h"

namespace tavro {

struct StoredVersion {
    Connector connector;
    Json tables;                                // the answer of ensure_connector_tables
    Json tables_released;                       // the answer of release_dropped_streams
    std::vector<std::string> schedules_paused;  // the streams whose schedule was on
    bool secrets_forgotten;
};

// The one way to store a connector: its tables, its next version with the history row, and whatever must not outlive
// the version before, all in the caller's transaction. The definition has passed validate_connector_spec and
// check_one_owner_per_table. The caller holds the workspace's definition lock, and drops the connector's cached tokens
// when its secrets were forgotten. `answered` is the stream for whose code they alone answer from now on, if any.
StoredVersion save_connector_version(db::Connection& db, const Sight& sight, std::string_view name, ConnectorSpec spec,
                                     std::string_view description, std::string_view answered,
                                     const std::stop_token& stop);

// The same for a connector that came from another workspace together with its tables. No table is made or re-attached,
// so a detached connector stays so. It keeps its version unless this workspace has had that one or a higher.
StoredVersion save_imported_version(db::Connection& db, Connector connector);

}  // namespace tavro
