#include "outbox/completion.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

#include "base/text.h"
#include "base/time.h"
#include "catalog/stream_tables.h"
#include "outbox/arrivals.h"
#include "outbox/sent_values.h"

namespace tavro {

namespace {

// How a row stands after the send.
struct Outcome {
    SyncState state;
    std::optional<std::string> message;
};

void complete_row(db::Connection& db, const OutboxEntry& entry, const std::string& provider_id, Json values,
                  const Outcome& outcome) {
    db::StatementCache sql(db);
    const auto& table = entry.table_name;
    for (const char* key : {"_source_id", "_connection"}) values.erase(key);
    if (entry.op == OutboxOp::create) {
        if (find_record_row(sql, table, {provider_id, entry.row.connection}, table_keyed_by_connection(db, table)))
            return remove_uncreated_row(sql, table, entry.row);
        values["_source_id"] = provider_id;
    }
    values.update({{"_sync_state", state_word(outcome.state)},
                   {"_sync_error", or_null(outcome.message)},
                   {"_seen_at", utc_text()},
                   {"_import_id", nullptr}});
    set_row_values(sql, table, entry.row, values);
    note_version(sql, table, {entry.op == OutboxOp::create ? provider_id : entry.row.source_id, entry.row.connection});
}

// These changes alone, made on the version that the provider shows.
OutboxPayload payload_of_rest(const OutboxEntry& entry, const ColumnChanges& changes, const std::string& provider_id,
                              const Json& shown) {
    Json values = Json::object();
    for (const auto& [column, sent] : entry.payload.latest.values.items()) {
        const auto& value = shown.contains(column) && !changes.after.contains(column) ? shown.at(column) : sent;
        if (!value.is_null()) values[column] = value;
    }
    auto blind = entry.payload.blind;
    std::erase_if(blind, [&](const auto& column) { return !changes.after.contains(column); });
    return {.latest = {.values = std::move(values), .changes = changes},
            .blind = std::move(blind),
            .provider_id = provider_id,
            .base = RecordVersion::of(shown)};
}

void add_refused_changes(ColumnChanges& changes, const OutboxEntry& entry, const std::vector<std::string>& refused,
                         const Json& shown) {
    for (const auto& column : refused) {
        changes.before[column] = shown.at(column);
        changes.after[column] = entry.payload.latest.changes.after.at(column);
    }
}

// The entry's key is spent, so the changes that the provider did not take become an update with a key of its own.
void queue_missing_changes(db::Connection& db, const OutboxEntry& entry, const std::string& provider_id,
                           const ColumnChanges& changes, const Json& shown) {
    if (changes.after.empty()) return;
    db::StatementCache sql(db);
    const auto& table = entry.table_name;
    const RowKey record{entry.op == OutboxOp::create ? provider_id : entry.row.source_id, entry.row.connection};
    const auto row = find_record_row(sql, table, record, table_keyed_by_connection(db, table));
    // A row that a run brought may have been changed by somebody since, and theirs is the later change.
    if (!row || row->state != state_word(SyncState::synced)) return;

    set_row_values(sql, table, row->key, changes.after);
    set_sync_state(sql, table, row->key, SyncState::pending_update);
    db.run(
        "INSERT INTO _tavro_outbox(table_name,connector,stream,connection,op,row_key,payload,idempotency_key,"
        "requested_by,approved_by,handler_hash) "
        "SELECT table_name,connector,stream,connection,'update',?,?,?,requested_by,approved_by,handler_hash "
        "FROM _tavro_outbox WHERE id=?",
        row->key.text(), payload_of_rest(entry, changes, row->key.source_id, shown).text(), new_idempotency_key(),
        entry.id);
}

// Under the spent key the provider would only repeat its answer.
void keep_refused_changes(db::Connection& db, const OutboxEntry& entry, const std::string& provider_id,
                          const std::vector<std::string>& refused, const Json& shown, const std::string& error) {
    ColumnChanges changes;
    add_refused_changes(changes, entry, refused, shown);
    db.run(
        "UPDATE _tavro_outbox SET status='failed', error=?, error_kind=NULL, payload=?, idempotency_key=? "
        "WHERE id=?",
        error, payload_of_rest(entry, changes, provider_id, shown).text(), new_idempotency_key(), entry.id);
}

bool fail_as_refused(db::Connection& db, const OutboxEntry& entry, const std::string& provider_id, const Json& shown,
                     const std::vector<std::string>& refused) {
    const auto error = fmt::format(
        "the provider answered without an error, but still has the old value of {}: write one that it takes, or cancel "
        "the change",
        join(refused, ", "));
    Json taken = shown;
    for (const auto& column : refused) taken.erase(column);
    if (stream_table_exists(db, entry.table_name))
        complete_row(db, entry, provider_id, std::move(taken), {SyncState::failed, error});
    keep_refused_changes(db, entry, provider_id, refused, shown, error);
    return false;
}

std::optional<std::string> remark_on(const SentValues& sent, const std::string& remark) {
    std::vector<std::string> remarks;
    if (!sent.altered.empty())
        remarks.push_back(fmt::format("the provider has another value than was sent of {}, which the row shows",
                                      join(sent.altered, ", ")));
    auto sent_again = sent.repeated;
    std::ranges::copy(sent.refused, std::back_inserter(sent_again));
    if (!sent_again.empty())
        remarks.push_back(fmt::format("the provider still has an earlier value of {}: the change is sent once more",
                                      join(sent_again, ", ")));
    if (!remark.empty()) remarks.push_back(remark);
    return remarks.empty() ? std::nullopt : std::optional(join(remarks, "; "));
}

}  // namespace

bool complete_entry(db::Connection& db, const OutboxEntry& entry, const std::string& provider_id, const Json& values,
                    const std::string& remark) {
    const auto sent = judge_sent_values(entry, values);
    auto changes_to_follow = sent.missing;
    if (changes_to_follow.after.empty() && !sent.refused.empty())
        return fail_as_refused(db, entry, provider_id, values, sent.refused);
    add_refused_changes(changes_to_follow, entry, sent.refused, values);
    const auto message = remark_on(sent, remark);
    if (stream_table_exists(db, entry.table_name)) {
        complete_row(db, entry, provider_id, values, {SyncState::synced, message});
        queue_missing_changes(db, entry, provider_id, changes_to_follow, values);
    }
    db.run(
        "UPDATE _tavro_outbox SET status='done', provider_id=?, error=?, error_kind=NULL, done_at=datetime('now') "
        "WHERE id=?",
        provider_id, message, entry.id);
    return true;
}

}  // namespace tavro
