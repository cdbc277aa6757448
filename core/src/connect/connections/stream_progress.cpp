#include "connections/stream_progress.h"

#include <fmt/format.h>

namespace tavro {

namespace {

std::string watermark_name(std::string_view stream, std::string_view connection) {
    return connection == "default" ? std::string(stream) : fmt::format("{}@{}", stream, connection);
}

}  // namespace

std::optional<Watermark> watermark_read(db::Connection& db, const StreamKey& key) {
    for (auto& row : db.query("SELECT value, coalesce(overlap_s, 0) FROM _tavro_watermarks "
                              "WHERE source=? AND name=? AND value IS NOT NULL",
                              key.connector, watermark_name(key.stream, key.connection)))
        return Watermark{row.text(0), std::chrono::seconds(row.integer(1))};
    return std::nullopt;
}

void save_watermark(db::Connection& db, const StreamKey& key, const Watermark& watermark) {
    db.run(
        "INSERT OR REPLACE INTO _tavro_watermarks(source,name,value,overlap_s,advanced_at) "
        "VALUES(?,?,?,?,datetime('now'))",
        key.connector, watermark_name(key.stream, key.connection), watermark.value, watermark.overlap.count());
}

std::optional<std::string> stream_state_read(db::Connection& db, const StreamKey& key) {
    return db.find<std::string>(
        "SELECT value FROM _tavro_connector_state WHERE connector=? AND stream=? AND connection=?", key.connector,
        key.stream, key.connection);
}

void save_stream_state(db::Connection& db, const StreamKey& key, std::string_view value) {
    db.run(
        "INSERT OR REPLACE INTO _tavro_connector_state(connector,stream,connection,value,saved_at) "
        "VALUES(?,?,?,?,datetime('now'))",
        key.connector, key.stream, key.connection, value);
}

std::optional<std::int64_t> last_clean_dry_run_version(db::Connection& db, std::string_view connector,
                                                       std::string_view stream) {
    return db.find<std::int64_t>(
        "SELECT version FROM _tavro_connector_runs WHERE connector=? AND stream=? AND dry_run=1 AND status='ok' "
        "ORDER BY id DESC LIMIT 1",
        connector, stream);
}

}  // namespace tavro
