#include "runs/rounded_ids.h"

#include <fmt/format.h>

#include <cmath>
#include <optional>

#include "base/json_view.h"
#include "db/sql.h"
#include "db/statement_cache.h"
#include "outbox/entry.h"
#include "runs/stream_records.h"

namespace tavro {

namespace {

// The `_source_id` that an earlier release gave to the record, where it differs.
std::optional<std::string> earlier_id(const StreamSpec& stream, const Json& row) {
    Json key = Json::object();
    bool differs = false;
    for (const auto& column : stream.key_columns) {
        auto& value = key[column] = row.at(column);
        if (!value.is_number_integer()) continue;
        const auto id = value.get<std::int64_t>(), rounded = rounded_id(id);
        differs = differs || rounded != id;
        value = rounded;
    }
    return differs ? std::optional(record_id(stream, key)) : std::nullopt;
}

// The rounded ID may also be the whole one of another record. That one was created at another time, or a run of this
// release has brought it. Whoever sends a change at this moment knows the row by its rounded ID. That SQLite finds such
// a change by the index of open entries takes the index's own condition on `status` beside ours.
std::string restore_sql(const StreamSpec& stream) {
    const auto table = sql::ident(stream.target_table);
    const auto* same_connection = stream.connection_in_key ? " AND _connection=?3" : "";
    return fmt::format(R"sql(
WITH this_release(began) AS (SELECT min(taken_at) FROM _tavro_form_steps)
UPDATE {0} SET _source_id=?1 WHERE _source_id=?2{1}
    AND coalesce(_loaded_at < (SELECT began FROM this_release), 1) AND coalesce(_source_created_at=?4, 1)
    AND NOT EXISTS (SELECT 1 FROM _tavro_connector_runs, this_release WHERE id=_import_id AND started >= began)
    AND NOT EXISTS (SELECT 1 FROM {0} WHERE _source_id=?1{1})
    AND NOT EXISTS (SELECT 1 FROM _tavro_outbox WHERE table_name={2} AND row_key=json_array(_source_id,_connection)
        AND status IN ('queued','sending','failed') AND status='sending')
RETURNING _connection)sql",
                       table, same_connection, sql::literal(stream.target_table));
}

void move_history(db::StatementCache& sql, const StreamSpec& stream, const RowKey& from, const RowKey& to) {
    const auto key = [&](const RowKey& row) {
        return stream.connection_in_key ? row.text() : json_text(Json::array({row.source_id}));
    };
    sql.run("UPDATE _tavro_history SET row_key=? WHERE table_name=? AND row_key=?", key(to), stream.target_table,
            key(from));
}

// The change that waits for the provider is sent to the record with the whole ID.
void move_waiting_change(db::StatementCache& sql, const StreamSpec& stream, const RowKey& from, const RowKey& to) {
    auto entry = waiting_outbox_entry(sql, stream.target_table, from);
    if (!entry) return;
    auto& payload = entry->payload;
    payload.provider_id = to.source_id;
    if (payload.answered) payload.answered->provider_id = to.source_id;
    sql.run("UPDATE _tavro_outbox SET row_key=?, payload=? WHERE id=?", to.text(), payload.text(), entry->id);
}

}  // namespace

std::int64_t rounded_id(std::int64_t id) {
    const auto nearest = static_cast<double>(id);
    if (std::abs(nearest) < 0x1p53 || std::abs(nearest) >= 0x1p63) return id;
    // JavaScript writes the fewest digits that stand for the double, and zeros after them.
    const auto exact = static_cast<std::int64_t>(nearest);
    for (std::int64_t unit = 10'000; unit > 1; unit /= 10) {
        const auto down = exact / unit * unit, rest = exact - down;
        const auto written = 2 * rest < unit ? down : down + unit;
        if (static_cast<double>(written) == nearest) return written;
    }
    return exact;
}

void restore_rounded_ids(db::Connection& db, const StreamRun& run, std::span<const Json> rows) {
    db::StatementCache sql(db);
    const auto restore = restore_sql(run.shape);
    for (const auto& row : rows) {
        const auto earlier = earlier_id(run.shape, row);
        if (!earlier) continue;
        const auto whole = JsonView(row).text("_source_id");
        auto& restored = sql.bound(restore, whole, *earlier, run.connection, member(row, "_source_created_at"));
        if (!restored.step()) continue;
        const RowKey from{*earlier, restored.text(0)}, to{whole, from.connection};
        move_history(sql, run.shape, from, to);
        move_waiting_change(sql, run.shape, from, to);
    }
}

}  // namespace tavro
