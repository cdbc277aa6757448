#include "health/sealed_health.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <set>

#include "catalog/stream_tables.h"
#include "db/sql.h"
#include "db/stored_times.h"
#include "seal/seal_guard.h"
#include "store/purged_tables.h"

namespace tavro {

namespace {

std::string stream_name(const StreamSpec& stream) { return fmt::format("{}/{}", stream.connector, stream.name); }

// The last clean run saw the table. In a workspace that was imported there may be none, and then the newest rows tell;
// to ask all rows would take seconds in a large table. A table that nothing has filled yet may wait for its first run
// for as long as for any other, and while that run fills it, unless an earlier run of its stream has failed.
constexpr std::string_view kStaleness = R"(
SELECT seen_at, coalesce(NOT {1},
    (SELECT status <> 'ok' FROM _tavro_connector_runs
        WHERE connector=?2 AND stream=?3 AND dry_run=0 AND status <> 'running' ORDER BY id DESC LIMIT 1) OR
    ((SELECT status FROM _tavro_connector_runs
        WHERE connector=?2 AND stream=?3 AND dry_run=0 ORDER BY id DESC LIMIT 1) IS NOT 'running' AND
        (EXISTS(SELECT 1 FROM {0}) OR
        (SELECT NOT {2} FROM _tavro_tables WHERE name=?4))), 0)
FROM (SELECT coalesce(
    (SELECT datetime(started, '+' || (coalesce(elapsed_ms, 0) / 1000) || ' seconds') FROM _tavro_connector_runs
        WHERE id=(SELECT max(id) FROM _tavro_connector_runs
            WHERE connector=?2 AND stream=?3 AND dry_run=0 AND status='ok')),
    (SELECT max(_seen_at) FROM (SELECT _seen_at FROM {0} ORDER BY _rowid_ DESC LIMIT 100))) AS seen_at))";

// Null for a table that is up to date.
Json staleness(db::Connection& db, const StreamSpec& stream, std::int64_t period) {
    constexpr const char* kTwoPeriods = "(2 * ?1) || ' minutes'";
    const auto question = fmt::format(kStaleness, sql::ident(stream.target_table),
                                      sql::is_recent("seen_at", kTwoPeriods), sql::is_recent("sealed_at", kTwoPeriods));
    for (auto& row : db.query(question, period, stream.connector, stream.name, stream.target_table)) {
        if (row.integer(1) == 0) break;
        return {{"table", stream.target_table},
                {"stream", stream_name(stream)},
                {"newest_seen_at", row.json(0)},
                {"schedule_every_minutes", period},
                {"state", row.is_null(0) ? "never synced cleanly" : "stale: older than two schedule periods"}};
    }
    return nullptr;
}

}  // namespace

StreamTableStates stream_table_states(db::Connection& db, const Sight& sight) {
    StreamTableStates states;
    for (const auto& stream : all_streams(db)) {
        const auto& table = stream.target_table;
        const auto period = stream.schedule.every_minutes;
        const auto found = table_ownership(db, table);
        if (!found || found->kind != "table" || !sight.sees(table)) continue;
        if (found->detached) {
            states.detached.push_back({{"table", table}, {"was", stream_name(stream)}});
        } else if (!found->sealed) {
            const auto hint = fmt::format(
                "free columns are possible here: `table_seal(table='{}')` seals it once its "
                "columns match the stream mapping",
                table);
            states.not_sealed.push_back(
                {{"table", table}, {"connector", stream.connector}, {"stream", stream.name}, {"hint", hint}});
        } else if (period) {
            try {
                if (auto entry = staleness(db, stream, *period); !entry.is_null())
                    states.stale.push_back(std::move(entry));
            } catch (const db::Error& error) {
                // One unreadable table must not hide the others.
                spdlog::warn("the health report cannot tell whether '{}' is stale: {}", table, error.what());
                states.unknown.push_back(table);
            }
        }
    }
    return states;
}

std::vector<std::string> objects_with_a_missing_source(db::Connection& db, VisibleDefinitions& visible) {
    // A view, a check and a question may share a name.
    std::set<std::string> names;
    for (const auto& definition : definitions_without_source(db))
        if (visible.contains_definition(definition)) names.insert(definition.name);
    return {names.begin(), names.end()};
}

}  // namespace tavro
