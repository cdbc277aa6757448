#include "runs/arrivals.h"

#include <fmt/format.h>

#include "base/json_view.h"
#include "db/sql.h"
#include "db/stored_times.h"
#include "outbox/conflicts.h"
#include "outbox/record_versions.h"

namespace tavro {

namespace {

// For so long after a change a copy with an older time is a stale one. Later the provider must have gone back to it, as
// when it was restored from a backup.
constexpr const char* kLongestLag = "'1 hour'";

std::string was_written_until(std::int64_t last_run, const StreamRun& run) {
    if (last_run == 0) return "false";
    return fmt::format("(_connection={} AND _import_id<={})", sql::literal(run.connection), last_run);
}

// For the rows that the run shall replace.
std::string is_of_earlier_form(const StreamRun& run) { return was_written_until(run.earlier_form, run); }

bool row_meets(db::StatementCache& sql, const StreamRun& run, const RowKey& row, const std::string& condition) {
    auto& found = sql.bound(fmt::format("SELECT 1 FROM {} WHERE _source_id=? AND _connection=? AND {}",
                                        sql::ident(run.shape.target_table), condition),
                            row.source_id, row.connection);
    return found.step();
}

std::string noted(const StreamRun& run) {
    return fmt::format(
        "SELECT 1 FROM _tavro_versions v WHERE v.table_name={0} AND v.source_id={1}._source_id "
        "AND v.connection={1}._connection",
        sql::literal(run.shape.target_table), sql::ident(run.shape.target_table));
}

// How the copy that a run brings stands to the version that Tavro knows. It is settled where it is no newer one.
Unwritten compare(db::StatementCache& sql, const StreamRun& run, const RowKey& row, const RecordVersion& known,
                  const Json& record) {
    const auto brought = RecordVersion::of(record);
    if (is_same_version(known, brought)) return Unwritten::settled;
    if (is_later(brought, known) || row_meets(sql, run, row, is_of_earlier_form(run))) return Unwritten::is_newer;
    const bool came_meanwhile = !row_meets(sql, run, row, no_version_noted(run));
    if (is_later(known, brought)) {
        const bool is_stale = came_meanwhile || row_meets(sql, run, row, sql::is_recent("_updated_at", kLongestLag));
        return is_stale ? Unwritten::settled : Unwritten::is_newer;
    }
    const bool may_be_older = came_meanwhile || is_older_copy(sql, run.shape.target_table, row, known, record);
    return may_be_older ? Unwritten::read_again : Unwritten::is_newer;
}

}  // namespace

std::string is_of_earlier_source(const StreamRun& run) { return was_written_until(run.earlier_source, run); }

std::string no_version_lately(const StreamRun& run) {
    return fmt::format("NOT EXISTS ({} AND v.at >= datetime({}, '-' || {}))", noted(run), sql::literal(run.time),
                       kUsualLag);
}

std::string no_version_noted(const StreamRun& run) {
    return fmt::format("NOT EXISTS ({} AND v.last_run>={})", noted(run), run.id);
}

// SQLite reads most times in whatever zone, and the others compare as texts.
std::string is_surely_newer(const StreamRun& run, std::string_view updated_at) {
    return fmt::format(
        "({2} OR (NOT EXISTS ({0}) AND NOT coalesce(julianday({1}) < julianday(_source_updated_at), "
        "{1} < _source_updated_at, 0)))",
        noted(run), updated_at, is_of_earlier_form(run));
}

Unwritten judge_unwritten(db::StatementCache& sql, const StreamRun& run, const Json& record) {
    const auto& table = run.shape.target_table;
    const auto source_id = JsonView(record).text("_source_id");
    const auto row = find_record_row(sql, table, {source_id, run.connection}, run.shape.connection_in_key);
    if (!row || row->state == state_word(SyncState::pending_create)) return Unwritten::settled;
    const bool is_synced = row->state == state_word(SyncState::synced);
    auto entry = is_synced ? std::nullopt : waiting_outbox_entry(sql, table, row->key);
    // The record of another server or account says nothing of the one that somebody has changed. Whoever decides on the
    // change has everything read again.
    if (entry && run.leaves_alone(*entry)) return Unwritten::settled;
    const auto verdict = compare(sql, run, row->key, entry ? known_version(*row, *entry) : row->version, record);
    if (verdict != Unwritten::is_newer || is_synced) return verdict;
    if (!entry) return Unwritten::settled;
    return settle_waiting_entry(sql, run.shape, *entry, *row, record) ? Unwritten::settled : Unwritten::read_again;
}

}  // namespace tavro
