#include "outbox/arrivals.h"

#include <fmt/format.h>

#include <compare>

#include "base/text.h"
#include "base/time.h"
#include "db/sql.h"

namespace tavro {

namespace {

// Of two times as a provider writes them; unordered where they cannot be compared.
std::partial_ordering compare_times(const Json& a, const Json& b) {
    if (!a.is_string() || !b.is_string()) return std::partial_ordering::unordered;
    const auto text_a = a.get<std::string>(), text_b = b.get<std::string>();
    if (text_a == text_b) return std::partial_ordering::equivalent;
    if (const auto moment_a = parse_moment(text_a), moment_b = parse_moment(text_b); moment_a && moment_b)
        return *moment_a <=> *moment_b;
    if (const auto number_a = parse_number(text_a), number_b = parse_number(text_b); number_a && number_b)
        return *number_a <=> *number_b;
    return std::partial_ordering::unordered;
}

}  // namespace

Arrival arrival_of(db::StatementCache& sql, const StreamRun& run, const RowKey& row, const RecordVersion& known,
                   const Json& record) {
    const auto brought = RecordVersion::of(record);
    if (known.hash.is_string() && known.hash == brought.hash) return Arrival::known;
    auto& noted = sql.bound(
        "SELECT 1 FROM _tavro_versions WHERE table_name=? AND source_id=? AND connection=? "
        "AND last_run>=?",
        run.shape.target_table, row.source_id, row.connection, run.id);
    const bool came_meanwhile = noted.step();
    noted.reset();
    if (!came_meanwhile) return Arrival::newer;
    const auto order = compare_times(brought.source_updated_at, known.source_updated_at);
    if (order > 0) return Arrival::newer;
    return order < 0 ? Arrival::known : Arrival::unclear;
}

void note_version(db::StatementCache& sql, std::string_view table, const RowKey& row) {
    sql.run(
        "INSERT OR REPLACE INTO _tavro_versions(table_name,source_id,connection,last_run) "
        "SELECT ?,?,?,max(id) FROM _tavro_connector_runs WHERE status='running' HAVING max(id) IS NOT NULL",
        table, row.source_id, row.connection);
}

void forget_version(db::StatementCache& sql, std::string_view table, const RowKey& row) {
    sql.run("DELETE FROM _tavro_versions WHERE table_name=? AND source_id=? AND connection=?", table, row.source_id,
            row.connection);
}

void forget_versions(db::Connection& db) {
    db.run("DELETE FROM _tavro_versions WHERE NOT EXISTS (SELECT 1 FROM _tavro_connector_runs WHERE status='running')");
}

std::string no_version_noted(const StreamRun& run) {
    return fmt::format(
        "NOT EXISTS (SELECT 1 FROM _tavro_versions v WHERE v.table_name={0} AND v.source_id={1}._source_id "
        "AND v.connection={1}._connection AND v.last_run>={2})",
        sql::literal(run.shape.target_table), sql::ident(run.shape.target_table), run.id);
}

}  // namespace tavro
