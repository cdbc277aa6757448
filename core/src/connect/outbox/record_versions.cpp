#include "outbox/record_versions.h"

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

// Whether a version of the row's record has lately come by another way than a run.
bool came_lately(db::StatementCache& sql, std::string_view table, const RowKey& row) {
    auto& noted = sql.bound(fmt::format("SELECT 1 FROM _tavro_versions WHERE table_name=? AND source_id=? "
                                        "AND connection=? AND {}",
                                        sql::is_recent("at", kUsualLag)),
                            table, row.source_id, row.connection);
    return noted.step();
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

}  // namespace

bool is_same_version(const RecordVersion& a, const RecordVersion& b) { return a.hash.is_string() && a.hash == b.hash; }

bool is_later(const RecordVersion& version, const RecordVersion& other) {
    return compare_times(version.source_updated_at, other.source_updated_at) > 0;
}

bool is_older_copy(db::StatementCache& sql, std::string_view table, const RowKey& row, const RecordVersion& known,
                   const Json& record) {
    const auto shown = RecordVersion::of(record);
    if (is_later(known, shown)) return true;
    if (is_same_version(known, shown) || is_later(shown, known)) return false;
    return came_lately(sql, table, row) && shows_replaced_values(sql, table, row, record);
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

}  // namespace tavro
