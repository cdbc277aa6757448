#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "base/json.h"
#include "transfer/export.h"

namespace tavro {

// A connector as the file holds it.
struct ImportedConnector {
    std::string name;
    std::int64_t version;
    std::string spec;
    std::string description;
};

// What an import leaves to the code that keeps connectors. The steps run in its transaction.
struct ConnectorImportSteps {
    // Called for each name that the file's tables and views take, while the workspace's connectors are still its own.
    std::function<void(db::Connection&, const std::string& table)> forget_earlier_table;
    // Called for each connector, once the tables have arrived.
    std::function<void(db::Connection&, const ImportedConnector&)> store_connector;
    // Called last for each of the file's tables, whose history is recorded again by then.
    std::function<void(db::Connection&, const std::string& table)> settle_table;
};

// Takes the tables, views, definitions, connectors and history of a transfer file into the workspace: all or nothing,
// after a "before-import" backup, which a file that is refused at sight does not cost. People, policies, audit entries
// and secrets are not taken. A name that exists already is refused, unless `overwrite` lets the file's object replace
// it. Gives {tables, views, rows, persisted_views, note, left_behind}; the last names the tables that were kept from
// somebody there (transfer/left_behind.h).
Json import_transfer_file(Store& store, const TransferFile& file, bool overwrite, const ConnectorImportSteps& steps);

}  // namespace tavro
