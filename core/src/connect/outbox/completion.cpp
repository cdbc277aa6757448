#include "outbox/completion.h"

#include "base/time.h"
#include "catalog/stream_tables.h"
#include "outbox/arrivals.h"
#include "outbox/conflicts.h"

namespace tavro {

namespace {

void complete_row(db::Connection& db, const OutboxEntry& entry, const std::string& provider_id, Json values) {
    db::StatementCache sql(db);
    const auto& table = entry.table_name;
    for (const char* key : {"_source_id", "_connection"}) values.erase(key);
    if (entry.op == OutboxOp::create) {
        if (find_record_row(sql, table, {provider_id, entry.row.connection}, table_keyed_by_connection(db, table)))
            return remove_uncreated_row(sql, table, entry.row);
        values["_source_id"] = provider_id;
    }
    values.update({{"_sync_state", state_word(SyncState::synced)},
                   {"_sync_error", nullptr},
                   {"_seen_at", utc_text()},
                   {"_import_id", nullptr}});
    set_row_values(sql, table, entry.row, values);
    note_version(sql, table, {entry.op == OutboxOp::create ? provider_id : entry.row.source_id, entry.row.connection});
}

// The entry's key is spent, so the changes that the provider did not take become an update with a key of its own.
void queue_changes_not_taken(db::Connection& db, const OutboxEntry& entry, const std::string& provider_id,
                             const Json& answered) {
    const auto changes = changes_not_taken(entry, answered);
    if (changes.after.empty()) return;
    db::StatementCache sql(db);
    const auto& table = entry.table_name;
    const RowKey record{entry.op == OutboxOp::create ? provider_id : entry.row.source_id, entry.row.connection};
    const auto row = find_record_row(sql, table, record, table_keyed_by_connection(db, table));
    // A row that a run brought may have been changed by somebody since, and theirs is the later change.
    if (!row || row->state != state_word(SyncState::synced)) return;

    set_row_values(sql, table, row->key, changes.after);
    set_sync_state(sql, table, row->key, SyncState::pending_update);
    const OutboxPayload payload = {.latest = {.values = entry.payload.latest.values, .changes = changes},
                                   .provider_id = row->key.source_id,
                                   .base = RecordVersion::of(answered)};
    db.run(
        "INSERT INTO _tavro_outbox(table_name,connector,stream,connection,op,row_key,payload,idempotency_key,"
        "requested_by,approved_by,handler_hash) "
        "SELECT table_name,connector,stream,connection,'update',?,?,?,requested_by,approved_by,handler_hash "
        "FROM _tavro_outbox WHERE id=?",
        row->key.text(), payload.text(), new_idempotency_key(), entry.id);
}

}  // namespace

void complete_entry(db::Connection& db, const OutboxEntry& entry, const std::string& provider_id, const Json& values) {
    if (stream_table_exists(db, entry.table_name)) {
        complete_row(db, entry, provider_id, values);
        queue_changes_not_taken(db, entry, provider_id, values);
    }
    db.run("UPDATE _tavro_outbox SET status='done', provider_id=?, error=NULL, done_at=datetime('now') WHERE id=?",
           provider_id, entry.id);
}

}  // namespace tavro
