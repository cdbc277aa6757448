#include "outbox/arrivals.h"

#include <fmt/format.h>

#include <algorithm>
#include <compare>

#include "base/text.h"
#include "base/time.h"
#include "catalog/history.h"
#include "db/sql.h"
#include "db/stored_times.h"
#include "outbox/same_value.h"

namespace tavro {

namespace {

// For so long after a change a copy with an older time is a stale one. Later the provider must have gone back to it, as
// when it was restored from a backup.
constexpr const char* kLongestLag = "'1 hour'";
// Where no time tells the versions apart, a copy with the earlier values is stale for so long, and later a colleague
// has brought them back.
constexpr const char* kUsualLag = "'5 minutes'";
// No provider's clock is that much ahead. Beside a later time, all that colleagues change afterwards would look old.
constexpr std::chrono::hours kFurthestAhead{24};

// Of two times as a provider writes them; unordered where they cannot be compared.
std::partial_ordering compare_times(const Json& a, const Json& b) {
    if (!a.is_string() || !b.is_string()) return std::partial_ordering::unordered;
    const auto text_a = a.get<std::string>(), text_b = b.get<std::string>();
    if (text_a == text_b) return std::partial_ordering::equivalent;
    if (const auto moment_a = parse_moment(text_a), moment_b = parse_moment(text_b); moment_a && moment_b) {
        if (std::max(*moment_a, *moment_b) > current_moment() + kFurthestAhead) return std::partial_ordering::unordered;
        return *moment_a <=> *moment_b;
    }
    if (const auto number_a = parse_number(text_a), number_b = parse_number(text_b); number_a && number_b)
        return *number_a <=> *number_b;
    return std::partial_ordering::unordered;
}

bool is_same_version(const RecordVersion& a, const RecordVersion& b) { return a.hash.is_string() && a.hash == b.hash; }

struct Note {
    std::int64_t last_run;
    bool is_recent;
};

std::optional<Note> find_note(db::StatementCache& sql, std::string_view table, const RowKey& row) {
    auto& noted = sql.bound(fmt::format("SELECT last_run, coalesce({}, 0) FROM _tavro_versions "
                                        "WHERE table_name=? AND source_id=? AND connection=?",
                                        sql::is_recent("at", kUsualLag)),
                            table, row.source_id, row.connection);
    if (!noted.step()) return std::nullopt;
    return Note{noted.integer(0), noted.integer(1) != 0};
}

bool changed_lately(db::StatementCache& sql, std::string_view table, const RowKey& row) {
    auto& changed = sql.bound(fmt::format("SELECT 1 FROM {} WHERE _source_id=? AND _connection=? AND {}",
                                          sql::ident(table), sql::is_recent("_updated_at", kLongestLag)),
                              row.source_id, row.connection);
    return changed.step();
}

// {column: value} of the record where the row has another value.
Json differing_values(db::StatementCache& sql, std::string_view table, const RowKey& row, const Json& record) {
    Json differing = Json::object();
    for (const auto& [column, value] : record.items())
        if (!column.starts_with('_')) differing[column] = value;
    if (differing.empty()) return differing;
    std::vector<std::string> columns;
    for (const auto& [column, value] : differing.items()) columns.push_back(column);
    auto& stored = sql.bound(
        fmt::format("SELECT {} FROM {} WHERE _source_id=? AND _connection=?", sql::idents(columns), sql::ident(table)),
        row.source_id, row.connection);
    if (!stored.step()) return differing;
    for (int i = 0; i < stored.columns(); ++i)
        if (is_same_value(stored.json(i), differing.at(columns[i]))) differing.erase(columns[i]);
    return differing;
}

// The history holds every value as a text, and numbers with more digits than JSON writes.
bool was_value(const db::Statement& old, const Json& value) {
    const auto number = value.is_number_float() ? parse_number(old.view(1)) : std::nullopt;
    return is_same_value(number ? Json(*number) : old.json(1), value);
}

// The values without those that the row had until lately.
Json without_replaced(db::StatementCache& sql, std::string_view table, const RowKey& row, Json values) {
    auto& replaced =
        sql.bound(fmt::format("SELECT column_name, old FROM _tavro_history WHERE table_name=? AND op='update' "
                              "AND {} AND row_key=(SELECT json_array({}) FROM {} "
                              "WHERE _source_id=? AND _connection=?)",
                              sql::is_recent("at", kUsualLag), sql::idents(history_key_columns(sql.db(), table)),
                              sql::ident(table)),
                  table, row.source_id, row.connection);
    while (!values.empty() && replaced.step()) {
        const auto column = replaced.text(0);
        if (values.contains(column) && was_value(replaced, values.at(column))) values.erase(column);
    }
    return values;
}

// Whether the record differs from the row only by values that the row had until lately.
bool shows_replaced_values(db::StatementCache& sql, std::string_view table, const RowKey& row, const Json& record) {
    const auto differing = differing_values(sql, table, row, record);
    return !differing.empty() && without_replaced(sql, table, row, differing).empty();
}

std::string was_written_until(std::int64_t last_run, const StreamRun& run) {
    if (last_run == 0) return "false";
    return fmt::format("(_connection={} AND _import_id<={})", sql::literal(run.connection), last_run);
}

// For the rows that the run shall replace.
std::string is_of_earlier_form(const StreamRun& run) { return was_written_until(run.earlier_form, run); }

bool shall_be_replaced(db::StatementCache& sql, const StreamRun& run, const RowKey& row) {
    if (run.earlier_form == 0) return false;
    auto& found = sql.bound(fmt::format("SELECT 1 FROM {} WHERE _source_id=? AND _connection=? AND {}",
                                        sql::ident(run.shape.target_table), is_of_earlier_form(run)),
                            row.source_id, row.connection);
    return found.step();
}

std::string noted(const StreamRun& run) {
    return fmt::format(
        "SELECT 1 FROM _tavro_versions v WHERE v.table_name={0} AND v.source_id={1}._source_id "
        "AND v.connection={1}._connection",
        sql::literal(run.shape.target_table), sql::ident(run.shape.target_table));
}

}  // namespace

std::string is_of_earlier_source(const StreamRun& run) { return was_written_until(run.earlier_source, run); }

bool is_later(const RecordVersion& version, const RecordVersion& other) {
    return compare_times(version.source_updated_at, other.source_updated_at) > 0;
}

Arrival arrival_of(db::StatementCache& sql, const StreamRun& run, const RowKey& row, const RecordVersion& known,
                   const Json& record) {
    const auto& table = run.shape.target_table;
    const auto brought = RecordVersion::of(record);
    if (is_same_version(known, brought)) return Arrival::known;
    if (is_later(brought, known) || shall_be_replaced(sql, run, row)) return Arrival::newer;
    const auto note = find_note(sql, table, row);
    const bool came_meanwhile = note && note->last_run >= run.id;
    if (is_later(known, brought))
        return came_meanwhile || changed_lately(sql, table, row) ? Arrival::known : Arrival::newer;
    const bool is_stale = note && note->is_recent && shows_replaced_values(sql, table, row, record);
    return came_meanwhile || is_stale ? Arrival::unclear : Arrival::newer;
}

bool is_older_copy(db::StatementCache& sql, std::string_view table, const RowKey& row, const RecordVersion& known,
                   const Json& record) {
    const auto shown = RecordVersion::of(record);
    if (is_later(known, shown)) return true;
    if (is_same_version(known, shown) || is_later(shown, known)) return false;
    const auto note = find_note(sql, table, row);
    return note && note->is_recent && shows_replaced_values(sql, table, row, record);
}

bool had_lately(db::StatementCache& sql, std::string_view table, const RowKey& row, const Json& values) {
    return without_replaced(sql, table, row, values).size() < values.size();
}

bool may_be_newer(db::StatementCache& sql, const OutboxEntry& entry, const SyncedRow& row, const Json& answer) {
    const auto answered = RecordVersion::of(answer);
    if (is_later(row.version, answered)) return true;
    // A row that waits was last written by a person.
    if (is_later(answered, row.version) || row.state != state_word(SyncState::synced)) return false;
    auto& written = sql.bound(fmt::format("SELECT 1 FROM {} WHERE _source_id=? AND _connection=? AND _updated_at > "
                                          "(SELECT at FROM _tavro_outbox WHERE id=?)",
                                          sql::ident(entry.table_name)),
                              row.key.source_id, row.key.connection, entry.id);
    return written.step();
}

void note_version(db::StatementCache& sql, std::string_view table, const RowKey& row) {
    sql.run(
        "INSERT OR REPLACE INTO _tavro_versions(table_name,source_id,connection,at,last_run) "
        "SELECT ?,?,?,datetime('now'),coalesce(max(id),0) FROM _tavro_connector_runs WHERE status='running'",
        table, row.source_id, row.connection);
}

void forget_versions(db::Connection& db) {
    db.run(
        fmt::format("DELETE FROM _tavro_versions WHERE coalesce(NOT {}, 1) "
                    "AND NOT EXISTS (SELECT 1 FROM _tavro_connector_runs WHERE status='running')",
                    sql::is_recent("at", kUsualLag)));
}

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

}  // namespace tavro
