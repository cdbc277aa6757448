#include "connections/last_runs.h"

#include <fmt/format.h>

#include "base/text.h"
#include "connections/schedules.h"

namespace tavro {

namespace {

const std::string kSelectRun =
    "SELECT id, status, started, error, rejected, fetched, cause, table_name, connection, error_tables "
    "FROM _tavro_connector_runs ";

// The log of a stream has the runs of all its accounts, for years. Its index finds the newest or the oldest run of one
// account and one status at once, so each status is asked for.
const std::string kLastEnded = kSelectRun + R"sql(WHERE id=(
    SELECT max((SELECT max(id) FROM _tavro_connector_runs WHERE connector=? AND stream=? AND connection=?
                AND status=column1 AND dry_run=0))
    FROM (VALUES('ok'), ('partial'), ('failed'), ('cancelled'))))sql";

// Of all accounts. The parameter tells whether a run that goes on is left out.
const std::string kNewest =
    kSelectRun +
    "WHERE connector=? AND stream=? AND dry_run=0 AND NOT (? AND status='running') ORDER BY id DESC LIMIT 1";

constexpr const char* kLastGood =
    "SELECT id, started FROM _tavro_connector_runs WHERE connector=? AND stream=? AND connection=? AND dry_run=0 "
    "AND status='ok' ORDER BY id DESC LIMIT 1";

constexpr const char* kFirstAfter = R"sql(
SELECT started FROM _tavro_connector_runs WHERE id=(
    SELECT min((SELECT min(id) FROM _tavro_connector_runs WHERE connector=? AND stream=? AND connection=?
                AND status=column1 AND dry_run=0 AND id>?))
    FROM (VALUES('partial'), ('failed'), ('cancelled'), ('running'))))sql";

// The cause of a run that lacked a sign-in, once that works.
constexpr std::string_view kSignedInSince = "signed_in_since";

// The run was read by kSelectRun.
bool left_nothing_to_mend(const db::Statement& run) { return run.view(1) == "ok" || run.view(6) == kSignedInSince; }

std::string reason_of(const db::Statement& run, const VisibleStreams& visible) {
    if (!run.is_null(3)) return visible.error_of_run(run.integer(0), run.view(9), run.text(3));
    if (run.integer(4) > 0)
        return fmt::format("{} of {} records did not fit into the table", run.integer(4), run.integer(5));
    return "the run did not bring everything";
}

bool is_running(db::Connection& db, std::string_view connector, std::string_view stream, std::string_view connection) {
    return db.count(
               "SELECT count(*) FROM _tavro_connector_runs WHERE status='running' AND dry_run=0 AND connector=? "
               "AND stream=? AND connection=?",
               connector, stream, connection) > 0;
}

}  // namespace

Json last_runs(db::Connection& db, const VisibleStreams& visible, std::string_view connector, std::string_view stream) {
    Json runs = Json::array();
    for (const auto& connection : scheduled_connections(db, connector, stream)) {
        const bool running = is_running(db, connector, stream, connection);
        Json entry = {{"connection", connection}, {"status", nullptr}, {"at", nullptr},      {"why", nullptr},
                      {"cause", nullptr},         {"since", nullptr},  {"last_ok", nullptr}, {"running", running}};
        for (auto& run : db.query(kLastEnded, connector, stream, connection)) {
            if (!visible.shows_run(run.integer(0), run.view(7))) break;
            entry["status"] = run.text(1);
            entry["at"] = run.text(2);
            if (left_nothing_to_mend(run)) break;
            entry["why"] = reason_of(run, visible);
            entry["cause"] = run.view(1) == "cancelled" ? Json(kInterrupted) : run.json(6);
            std::int64_t last_good = 0;
            for (auto& good : db.query(kLastGood, connector, stream, connection)) {
                last_good = good.integer(0);
                entry["last_ok"] = good.text(1);
            }
            entry["since"] = or_null(db.find<std::string>(kFirstAfter, connector, stream, connection, last_good));
        }
        if (running || !entry["status"].is_null()) runs.push_back(std::move(entry));
    }
    return runs;
}

std::optional<JudgedRun> judged_run(db::Connection& db, const VisibleStreams& visible, const std::string& connector,
                                    const std::string& stream, Unended unended) {
    const auto judged = [&, shows_stream = visible.shows(connector, stream)](const db::Statement& run) {
        const bool is_shown = shows_stream && visible.shows_run(run.integer(0), run.view(7));
        return JudgedRun{run.text(2), is_shown ? std::optional(run.text(1)) : std::nullopt};
    };
    const auto connections = scheduled_connections(db, connector, stream);
    std::optional<JudgedRun> newest;
    std::int64_t newest_id = 0;
    for (const auto& connection : connections) {
        for (auto& run : db.query(kLastEnded, connector, stream, connection)) {
            auto last = judged(run);
            if (last.status && !left_nothing_to_mend(run)) return last;
            if (run.integer(0) < newest_id) continue;
            newest_id = run.integer(0);
            newest = std::move(last);
        }
    }
    for (auto& run : db.query(kNewest, connector, stream, unended == Unended::is_left_out))
        if (!newest || contains(connections, run.view(8))) newest = judged(run);
    return newest;
}

void settle_missing_sign_in(db::Connection& db, std::string_view connector, std::string_view connection) {
    const auto definition = find_connector(db, connector);
    if (!definition) return;
    for (const auto& stream : definition->spec.streams) {
        db.run(
            "UPDATE _tavro_connector_runs SET cause=? WHERE cause=? AND id=(SELECT max(id) FROM _tavro_connector_runs "
            "WHERE connector=? AND stream=? AND connection=? AND status='failed' AND dry_run=0)",
            kSignedInSince, kNeedsSignIn, connector, stream.name, connection);
    }
}

}  // namespace tavro
