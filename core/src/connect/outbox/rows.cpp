#include "outbox/rows.h"

#include <fmt/format.h>

#include "base/crypto.h"
#include "base/text.h"
#include "db/sql.h"

namespace tavro {

namespace {

constexpr std::string_view kPendingPrefix = "pending:";
constexpr std::string_view kStateWords[] = {"synced", "pending_create", "pending_update", "failed", "conflict"};

}  // namespace

std::string RowKey::text() const { return json_text(Json::array({source_id, connection})); }

RowKey parse_row_key(std::string_view text) {
    auto texts = stored_text_list(text);
    texts.resize(2);
    return {std::move(texts[0]), std::move(texts[1])};
}

std::string new_pending_id() { return std::string(kPendingPrefix) + random_hex(8); }

bool is_pending_id(std::string_view source_id) { return source_id.starts_with(kPendingPrefix); }

std::string_view state_word(SyncState state) { return kStateWords[static_cast<int>(state)]; }

bool stream_table_exists(db::Connection& db, std::string_view table) {
    return db.count("SELECT count(*) FROM pragma_table_info(?) WHERE name='_sync_state'", table) > 0;
}

void set_sync_state(db::StatementCache& sql, std::string_view table, const RowKey& row, SyncState state,
                    std::optional<std::string_view> error) {
    set_row_values(sql, table, row,
                   {{"_sync_state", state_word(state)}, {"_sync_error", error ? Json(*error) : Json()}});
}

void set_row_values(db::StatementCache& sql, std::string_view table, const RowKey& row, const Json& values) {
    if (values.empty()) return;
    std::vector<std::string> assignments;
    for (const auto& [column, value] : values.items()) assignments.push_back(sql::ident(column) + "=?");
    auto& update = sql.bound(fmt::format("UPDATE {} SET {} WHERE _source_id=? AND _connection=?", sql::ident(table),
                                         join(assignments, ",")));
    int index = 0;
    for (const auto& value : values) update.bind(++index, value);
    update.bind(++index, row.source_id);
    update.bind(++index, row.connection);
    update.step();
}

std::optional<SyncedRow> find_record_row(db::StatementCache& sql, std::string_view table, const RowKey& record,
                                         bool keyed_by_connection) {
    auto& row = sql.bound(
        fmt::format("SELECT _connection, _sync_state, _source_updated_at, _source_hash, _source_deleted_at IS NOT NULL "
                    "FROM {} WHERE _source_id=?{}",
                    sql::ident(table), keyed_by_connection ? " AND _connection=?" : ""),
        record.source_id);
    if (keyed_by_connection) row.bind(2, record.connection);
    if (!row.step()) return std::nullopt;
    return SyncedRow{{record.source_id, row.text(0)}, row.text(1), {row.json(2), row.json(3)}, row.integer(4) != 0};
}

void remove_uncreated_row(db::StatementCache& sql, std::string_view table, const RowKey& row) {
    sql.run(fmt::format("DELETE FROM {} WHERE _source_id=? AND _connection=? "
                        "AND _sync_state IN ('pending_create','failed')",
                        sql::ident(table)),
            row.source_id, row.connection);
}

}  // namespace tavro
