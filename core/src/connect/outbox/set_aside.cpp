#include "outbox/set_aside.h"

#include <fmt/format.h>

#include "base/text.h"
#include "db/sql.h"
#include "outbox/completion.h"
#include "outbox/resolutions.h"

namespace tavro {

namespace {

constexpr const char* kIndex = "_tavro_outbox_destinations";
// As the index has it.
constexpr const char* kSource =
    "connector || char(10) || coalesce(connection,'default') || char(10) || coalesce(made_for,'') || char(10) || "
    "(error_kind IS 'other_source')";
constexpr const char* kWaits = "status IN ('queued','failed')";

constexpr const char* kWhoDecides = ": a person decides in the console (Write-back) whether it is still sent";
constexpr const char* kTakenThere =
    "the server and account that it was made for took it, and its connection has left them";

const std::string kSources =
    fmt::format("SELECT DISTINCT {} FROM _tavro_outbox INDEXED BY {} WHERE {}", kSource, kIndex, kWaits);

std::vector<std::int64_t> entries_of(db::Connection& db, const OutboxSource& source) {
    std::vector<std::int64_t> ids;
    const auto select = fmt::format("SELECT id FROM _tavro_outbox WHERE {}=? AND {} ORDER BY id", kSource, kWaits);
    for (auto& row : db.query(
             select, join({source.connector, source.connection, source.made_for, source.is_aside ? "1" : "0"}, "\n")))
        ids.push_back(row.integer(0));
    return ids;
}

// Without a version the row counts as older than whatever a run brings.
void give_row_back(db::StatementCache& sql, const OutboxEntry& entry, std::string_view reason) {
    Json values = Json::object();
    if (entry.op == OutboxOp::update) {
        values = entry.payload.latest.changes.before;
        values.update(RecordVersion().columns());
    }
    values["_sync_state"] = state_word(entry.op == OutboxOp::create ? SyncState::pending_create : SyncState::synced);
    // Whoever follows their change by its row must not take it for sent.
    values["_sync_error"] = fmt::format("a change of this row was {}{}", reason, kWhoDecides);
    set_row_values(sql, entry.table_name, entry.row, values);
}

void set_aside(db::StatementCache& sql, const OutboxEntry& entry, std::string_view reason) {
    keep_aside(sql, entry.id, reason);
    if (const auto& answered = entry.payload.answered) {
        complete_entry_elsewhere(sql.db(), entry, answered->provider_id);
    } else if (stream_table_exists(sql.db(), entry.table_name)) {
        give_row_back(sql, entry, reason);
    }
}

}  // namespace

std::vector<OutboxSource> sources_of_waiting_changes(db::Connection& db) {
    std::vector<OutboxSource> sources;
    for (const auto& name : db.texts(sql::by_index_if_made(db, kSources, kIndex))) {
        auto parts = split(name, '\n');
        sources.push_back(
            {std::string(parts.at(0)), std::string(parts.at(1)), std::string(parts.at(2)), parts.at(3) == "1"});
    }
    return sources;
}

void note_source_of_changes(db::Connection& db, const OutboxSource& source, std::string_view made_for) {
    for (const auto id : entries_of(db, source)) db.run("UPDATE _tavro_outbox SET made_for=? WHERE id=?", made_for, id);
}

void set_aside_changes(db::Connection& db, const OutboxSource& source, std::string_view reason) {
    db::StatementCache sql(db);
    for (const auto id : entries_of(db, source))
        if (const auto entry = read_or_fail_entry(db, id)) set_aside(sql, *entry, reason);
}

void resume_changes(db::Connection& db, const OutboxSource& source) {
    db::StatementCache sql(db);
    for (const auto id : entries_of(db, source))
        if (const auto entry = read_or_fail_entry(db, id)) resume_entry(sql, *entry);
}

void complete_entry_elsewhere(db::Connection& db, const OutboxEntry& entry, const std::string& provider_id) {
    if (entry.op == OutboxOp::update) {
        complete_entry(db, entry, provider_id, RecordVersion().columns(), kTakenThere);
        return;
    }
    const bool has_more = !(entry.payload.deferred.empty() && entry.payload.superseded.empty());
    db::StatementCache sql(db);
    if (stream_table_exists(db, entry.table_name)) remove_uncreated_row(sql, entry.table_name, entry.row);
    sql.run(
        "UPDATE _tavro_outbox SET status='done', provider_id=?, error=?, error_kind=NULL, done_at=datetime('now') "
        "WHERE id=?",
        provider_id, std::string(kTakenThere) + (has_more ? "; what was changed after the first try was not sent" : ""),
        entry.id);
}

std::vector<std::int64_t> entries_set_aside(db::Connection& db, std::string_view connector,
                                            std::string_view connection) {
    std::vector<std::int64_t> ids;
    for (auto& row : db.query("SELECT id FROM _tavro_outbox WHERE status='failed' AND error_kind='other_source' "
                              "AND connector=? AND coalesce(connection,'default')=? ORDER BY id",
                              connector, connection))
        ids.push_back(row.integer(0));
    return ids;
}

void refuse_set_aside(const OutboxEntry& entry) {
    if (entry.own_error == OwnError::other_source)
        throw Error(fmt::format("entry {} was {}{}", entry.id, entry.error.value_or(""), kWhoDecides));
}

// A trigger takes an error that changes without its kind for one of an earlier build.
void keep_aside(db::StatementCache& sql, std::int64_t id, std::string_view reason) {
    sql.run("UPDATE _tavro_outbox SET error_kind=NULL WHERE id=?", id);
    sql.run("UPDATE _tavro_outbox SET status='failed', error=?, error_kind=? WHERE id=?", reason,
            error_word(OwnError::other_source), id);
}

}  // namespace tavro
