/*
 * Runs the import of a transfer file with three callbacks that bring the connectors' own state
 * along. The definition lock is held from before the import until the answer is complete. Names of
 * connectors whose secrets were forgotten are gathered on the way, and their live tokens go only
 * after the import has returned, so an import that throws leaves those tokens alone.
 */
#include "connectors/imported.h"

#include "base/json_view.h"
#include "catalog/stream_tables.h"
#include "connections/schedules.h"
#include "connections/stream_progress.h"
#include "connectors/owned_tables.h"
#include "connectors/versions.h"
#include "outbox/resolutions.h"
#include "transfer/contents.h"
#include "transfer/copying.h"
#include "transfer/left_behind.h"

namespace tavro {

namespace {

// A cursor, a schedule and the waiting changes were meant for the rows that the table held before.
void forget_earlier_table(db::Connection& db, const std::string& table) {
    // Comes before the lookup of the stream, so the entries are cancelled also for a table that no
    // stream names.
    cancel_entries_of_earlier_table(db, table, "the import of its table");
    const auto stream = stream_for_table(db, table);
    if (!stream) return;
    forget_past(db, *stream);
    reset_stream_schedules(db, stream->connector, load_connector(db, stream->connector).spec);
}

void settle_table(db::Connection& db, const std::string& table) {
    // The waiting changes are read from the outbox in `src`, so a file without that table skips
    // the step.
    if (file_has_table(db, "_tavro_outbox")) undo_changes_waiting_in(db, "src", table);
    if (const auto stream = stream_for_table(db, table)) forget_readings(db, *stream);
}

}  // namespace

Json import_transfer_with_connectors(LiveConnectors& live, Store& store, const TransferFile& file, bool overwrite) {
    std::vector<std::string> without_secrets;
    const auto store_connector = [&](db::Connection& db, const ImportedConnector& given) {
        if (!is_connector_name(given.name)) refuse_imported_name(given.name);
        // A text that does not parse reaches ConnectorSpec as null.
        ConnectorSpec spec(given.name, parse_json(given.spec).value_or(nullptr));
        Connector connector{given.name, given.version, std::move(spec), given.description};
        if (save_imported_version(db, std::move(connector)).secrets_forgotten) without_secrets.push_back(given.name);
    };
    const auto lock = live.lock_definitions(store.workspace());
    Json answer = import_transfer_file(store, file, overwrite, {forget_earlier_table, store_connector, settle_table});
    for (const auto& name : without_secrets) live.tokens.forget_connector(store.workspace(), name);
    // By now the workspace's own policies have been checked against its new tables.
    answer["left_behind"] = readers_of_tables(store, JsonView(answer).texts("left_behind"));
    return answer;
}

}  // namespace tavro
