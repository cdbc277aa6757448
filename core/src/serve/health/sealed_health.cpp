#include "health/sealed_health.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <chrono>
#include <set>

#include "catalog/stream_tables.h"
#include "db/sql.h"
#include "seal/seal_guard.h"
#include "store/purged_tables.h"

namespace tavro {

namespace {

// Each staleness check reads a whole table; none starts after this.
constexpr std::chrono::seconds kTimeLimit{5};

std::string stream_name(const StreamShape& shape) { return fmt::format("{}/{}", shape.connector, shape.name); }

std::optional<Json> staleness(db::Connection& db, const StreamShape& shape, const Json& stream) try {
    const auto& period = member(member(stream, "schedule"), "every_minutes");
    if (!period.is_number_integer()) return std::nullopt;
    for (auto& row : db.query(fmt::format("SELECT max(_seen_at), coalesce(max(_seen_at) < datetime('now', "
                                          "'-' || (2 * ?) || ' minutes'), 1) FROM {}",
                                          sql::ident(shape.target_table)),
                              period)) {
        if (row.integer(1) == 0) break;
        return Json{{"table", shape.target_table},
                    {"stream", stream_name(shape)},
                    {"newest_seen_at", row.json(0)},
                    {"schedule_every_minutes", period},
                    {"state", row.is_null(0) ? "never synced cleanly" : "stale: older than two schedule periods"}};
    }
    return std::nullopt;
} catch (const db::Error& error) {
    // One unreadable table must not hide the others.
    spdlog::warn("the health report cannot tell whether '{}' is stale: {}", shape.target_table, error.what());
    return std::nullopt;
}

}  // namespace

StreamTableStates stream_table_states(db::Connection& db, const Sight& sight) {
    const auto end = std::chrono::steady_clock::now() + kTimeLimit;
    StreamTableStates states;
    for (const auto& [shape, stream] : all_streams(db)) {
        const auto& table = shape.target_table;
        const auto found = table_ownership(db, table);
        if (!found || found->kind != "table" || !sight.sees(table)) continue;
        if (found->detached) {
            states.detached.push_back({{"table", table}, {"was", stream_name(shape)}});
        } else if (!found->sealed) {
            const auto hint = fmt::format(
                "free columns are possible here: `table_seal(table='{}')` seals it once its "
                "columns match the stream mapping",
                table);
            states.not_sealed.push_back(
                {{"table", table}, {"connector", shape.connector}, {"stream", shape.name}, {"hint", hint}});
        } else if (std::chrono::steady_clock::now() < end) {
            if (auto entry = staleness(db, shape, stream)) states.stale.push_back(std::move(*entry));
        }
    }
    return states;
}

std::vector<std::string> objects_with_a_missing_source(db::Connection& db, VisibleDefinitions& visible) {
    // A view, a check and a question may share a name.
    std::set<std::string> names;
    for (const auto& [definition, text] : missing_sources(db))
        if (visible.contains_definition(definition)) names.insert(definition.name);
    return {names.begin(), names.end()};
}

}  // namespace tavro
