#include "connections/schedules.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>

#include "base/json.h"
#include "base/json_view.h"
#include "base/text.h"
#include "connections/connections.h"
#include "connections/stream_progress.h"
#include "db/stored_times.h"
#include "definitions/whole_sight.h"

namespace tavro {

namespace {

// Why a schedule is off, as its row names it, and the sentence for that.
struct Pause {
    std::string_view name, reason;
};
constexpr Pause kNew = {"new", "it needs a clean dry run, and an administrator to enable it"};
constexpr Pause kChanged = {
    "changed", "the connector changed: it needs a clean dry run and an administrator to enable the schedule again"};
constexpr Pause kByPerson = {"person", "paused by an administrator"};
// Its sentence is the status of the run.
constexpr std::string_view kRefusedRun = "refused";

constexpr std::string_view kTriedReason = "the dry run was clean: an administrator enables the schedule in the console";

std::int64_t required_minutes(const Connector& connector, std::string_view stream) {
    const auto minutes = stream_by_name(connector.spec, stream).schedule.every_minutes;
    if (!minutes) {
        throw Error(
            "the stream declares no schedule: give it `schedule: {every_minutes: n}` with `connector_stream_set`, "
            "then run its dry run");
    }
    return *minutes;
}

void require_clean_dry_run(db::Connection& db, const Connector& connector, std::string_view stream) {
    if (!has_clean_dry_run(db, connector.name, stream))
        throw NotTried(fmt::format("no clean dry run in version {}: run it first", connector.version));
}

std::optional<std::vector<std::string>> connection_list_of(const std::optional<std::string>& text) {
    return text_list(parse_json(text.value_or("")).value_or(nullptr));
}

// Absent when the schedule runs with all of them.
std::optional<std::vector<std::string>> schedule_connections(db::Connection& db, std::string_view connector,
                                                             std::string_view stream) {
    return connection_list_of(db.find<std::string>(
        "SELECT connections FROM _tavro_connector_schedule WHERE connector=? AND stream=?", connector, stream));
}

// Every stream that declares a schedule, by connector and name.
std::map<std::pair<std::string, std::string>, StreamSpec> scheduled_streams(db::Connection& db) {
    std::map<std::pair<std::string, std::string>, StreamSpec> scheduled;
    for (auto& stream : all_streams(db))
        if (stream.schedule.every_minutes)
            scheduled.emplace(std::pair(stream.connector, stream.name), std::move(stream));
    return scheduled;
}

std::vector<DueSchedule> due_schedules(db::Connection& db) {
    std::vector<DueSchedule> due;
    for (auto& row : db.query("SELECT connector, stream FROM _tavro_connector_schedule "
                              "WHERE enabled=1 AND " +
                              sql::is_over("next_run", "every_minutes || ' minutes'") + " ORDER BY connector, stream"))
        due.push_back({row.text(0), row.text(1)});
    return due;
}

// For a schedule whose last runs, `unfinished` in number, did not end by themselves.
constexpr std::string_view kSoon =
    "next_run=min(next_run, datetime('now', '+' || min(1 << min(unfinished-1, 4), 15) || ' minutes'))";

// A schedule that was switched off meanwhile keeps its own reason.
void stop_schedule(db::Connection& db, std::string_view connector, std::string_view stream, std::string_view reason) {
    db.run(
        "UPDATE _tavro_connector_schedule SET enabled=0, last_status=?1, paused_reason=?1, pause=?2 "
        "WHERE connector=?3 AND stream=?4 AND enabled=1",
        reason, kRefusedRun, connector, stream);
}

}  // namespace

Json paused_reason(db::Connection& db, const StreamSpec& stream) {
    if (!stream.schedule.every_minutes) return nullptr;
    const auto& connector = stream.connector;
    for (auto& row :
         db.query("SELECT pause, paused_reason FROM _tavro_connector_schedule WHERE connector=? AND stream=?",
                  connector, stream.name)) {
        for (const auto& pause : {kNew, kChanged})
            if (row.view(0) == pause.name)
                return has_clean_dry_run(db, connector, stream.name) ? kTriedReason : pause.reason;
        return row.view(0) == kByPerson.name ? Json(kByPerson.reason) : row.json(1);
    }
    return nullptr;
}

std::vector<std::string> reset_stream_schedules(db::Connection& db, std::string_view connector,
                                                const ConnectorSpec& spec) {
    db.run("DELETE FROM _tavro_connector_schedule WHERE connector=? AND stream NOT IN (SELECT value FROM json_each(?))",
           connector, text_list_json(stream_names(spec)));
    std::vector<std::string> paused;
    for (const auto& stream : spec.streams) {
        if (stream.schedule.every_minutes && schedule_enabled(db, connector, stream.name))
            paused.push_back(stream.name);
        db.run(
            "INSERT INTO _tavro_connector_schedule(connector,stream,enabled,every_minutes,pause,paused_reason) "
            "VALUES(?1,?2,0,?3,?4,?5) ON CONFLICT(connector,stream) DO UPDATE SET enabled=0, "
            "every_minutes=coalesce(?3, every_minutes), "
            "pause=CASE WHEN enabled=1 OR pause=?8 THEN ?6 WHEN paused_reason IS NULL THEN ?4 ELSE pause END, "
            "paused_reason=iif(enabled=1 OR pause=?8, ?7, coalesce(paused_reason, ?5)) "
            "WHERE enabled=1 OR pause=?8 OR every_minutes IS NOT ?3",
            connector, stream.name, stream.schedule.every_minutes, kNew.name, kNew.reason, kChanged.name,
            kChanged.reason, kRefusedRun);
    }
    std::ranges::sort(paused);
    return paused;
}

Json connector_schedule_status(const Caller& caller, const std::optional<std::string>& connector) {
    require_right(caller.person, "read");
    const VisibleStreams visible(caller);
    auto db = store_reader(caller.store);
    const auto scheduled = scheduled_streams(*db);
    Json schedules = Json::array();
    for (auto& row : db->query("SELECT connector, stream, enabled, next_run, last_run, last_status, requested_by, "
                               "enabled_by, connections FROM _tavro_connector_schedule "
                               "WHERE ?1 IS NULL OR connector=?1 ORDER BY connector, stream",
                               connector)) {
        const auto stream = scheduled.find({row.text(0), row.text(1)});
        if (stream == scheduled.end() || !visible.shows(row.text(0), row.text(1))) continue;
        schedules.push_back({{"connector", row.json(0)},
                             {"stream", row.json(1)},
                             {"enabled", row.integer(2) == 1},
                             {"every_minutes", *stream->second.schedule.every_minutes},
                             {"next_run", row.integer(2) == 1 ? row.json(3) : Json()},
                             {"last_run", row.json(4)},
                             {"last_status", row.json(5)},
                             {"paused_reason", paused_reason(*db, stream->second)},
                             {"requested_by", row.json(6)},
                             {"enabled_by", row.json(7)},
                             {"connections", or_null(connection_list_of(row.maybe_text(8)))}});
    }
    return {{"schedules", std::move(schedules)},
            {"note",
             "a schedule is declared in the stream (`schedule: {every_minutes}`) and enabled by a person (the "
             "administrator), never by an agent"}};
}

Json connector_schedule_request_enable(const Caller& caller, std::string_view name, std::string_view stream,
                                       std::string_view public_address) {
    require_right(caller.person, "write");
    const Sight& sight = caller.sight();
    const bool enabled = with_writer(caller.store, caller.person.email, [&](db::Connection& db) {
        const auto connector = load_connector(db, name);
        require_connector_whole(sight, connector);
        const auto minutes = required_minutes(connector, stream);
        require_clean_dry_run(db, connector, stream);
        db.run(
            "INSERT INTO _tavro_connector_schedule(connector,stream,enabled,every_minutes,requested_by,requested_at) "
            "VALUES(?,?,0,?,?,datetime('now')) "
            "ON CONFLICT(connector,stream) DO UPDATE SET requested_by=?4, requested_at=datetime('now')",
            name, stream, minutes, caller.person.email);
        return schedule_enabled(db, name, stream);
    });
    record_audit(caller.store, caller.person.email, "connector_schedule_request_enable", "ok",
                 fmt::format("{}.{}", name, stream));
    return {{"requested", true},
            {"enabled", enabled},
            {"next", enabled ? "a person has enabled it already"
                             : fmt::format("a person enables it in the console ({}/console); you cannot enable it "
                                           "yourself",
                                           public_address)}};
}

std::vector<ScheduleRequest> requested_schedules(db::Connection& db, const VisibleStreams& visible) {
    std::vector<ScheduleRequest> requests;
    const auto scheduled = scheduled_streams(db);
    // A decision sets `enabled_at`, whether it switches the schedule on or off.
    for (auto& row : db.query("SELECT connector, stream, requested_at FROM _tavro_connector_schedule "
                              "WHERE enabled=0 AND requested_at>coalesce(enabled_at,'') ORDER BY connector, stream")) {
        ScheduleRequest request{row.text(0), row.text(1), row.text(2)};
        if (scheduled.contains({request.connector, request.stream}) &&
            visible.shows(request.connector, request.stream) &&
            has_clean_dry_run(db, request.connector, request.stream))
            requests.push_back(std::move(request));
    }
    return requests;
}

Json schedule_set(const Caller& caller, const ScheduleSwitch& request) {
    const auto& [name, stream, enable, version] = request;
    require_connector_manager(caller, name);
    const auto& by = caller.person.email;
    with_writer(caller.store, by, [&](db::Connection& db) {
        const auto connector = load_connector(db, name);
        const auto minutes = required_minutes(connector, stream);
        if (enable) {
            if (!version.is_null() && version != connector.version)
                throw Error(
                    fmt::format("the connector '{}' changed since you read it: it is now in version {}. Read "
                                "it again before you enable its schedule.",
                                name, connector.version));
            require_clean_dry_run(db, connector, stream);
            if (scheduled_connections(db, name, stream).empty())
                throw Error("the schedule has no connection to run with: choose its connections first");
        }
        db.run(
            "INSERT INTO _tavro_connector_schedule(connector,stream,enabled,every_minutes,next_run,enabled_by,"
            "enabled_at,paused_reason) VALUES(?1,?2,?3,?4,datetime('now'),?5,datetime('now'),NULL) "
            "ON CONFLICT(connector,stream) DO UPDATE SET enabled=?3, every_minutes=?4, next_run=datetime('now'), "
            "unfinished=0, "
            "enabled_by=?5, enabled_at=datetime('now'), pause=iif(?3=1, NULL, ?6), paused_reason=iif(?3=1, NULL, ?7)",
            name, stream, enable, minutes, by, kByPerson.name, kByPerson.reason);
    });
    record_audit(caller.store, by, "schedule_set", "ok", fmt::format("{}.{} enabled={}", name, stream, enable));
    return connector_schedule_status(caller, name);
}

Json schedule_set_connections(const Caller& caller, std::string_view connector, std::string_view stream,
                              const std::optional<std::vector<std::string>>& connections) {
    require_connector_manager(caller, connector);
    with_writer(caller.store, caller.person.email, [&](db::Connection& db) {
        stream_by_name(load_connector(db, connector).spec, stream);
        if (connections)
            for (const auto& code : *connections) require_connection(db, connector, code);
        db.run(
            "INSERT INTO _tavro_connector_schedule(connector,stream,enabled,connections) VALUES(?1,?2,0,?3) "
            "ON CONFLICT(connector,stream) DO UPDATE SET connections=?3",
            connector, stream, or_null(connections));
    });
    record_audit(caller.store, caller.person.email, "schedule_connections", "ok",
                 fmt::format("{}.{}", connector, stream));
    return {{"connector", connector}, {"stream", stream}, {"connections", or_null(connections)}};
}

std::vector<std::string> scheduled_connections(db::Connection& db, std::string_view connector,
                                               std::string_view stream) {
    auto codes = connection_codes(db, connector);
    if (const auto named = schedule_connections(db, connector, stream))
        std::erase_if(codes, [&](const auto& code) { return !contains(*named, code); });
    return codes;
}

ScheduleConnectionOptions schedule_connection_options(db::Connection& db, std::string_view connector,
                                                      std::string_view stream) {
    const auto named = schedule_connections(db, connector, stream);
    Json options = Json::array();
    for (const auto& connection : connections_of(db, connector))
        if (!named || contains(*named, connection.code))
            options.push_back({{"connection", connection.code}, {"label", connection.label}});
    return {std::move(options), named.has_value()};
}

void end_schedules_of_connection(db::Connection& db, std::string_view connector, std::string_view connection) {
    std::vector<std::pair<std::string, std::vector<std::string>>> schedules;
    for (auto& row : db.query(
             "SELECT stream, connections FROM _tavro_connector_schedule WHERE connector=? AND connections IS NOT NULL",
             connector))
        schedules.emplace_back(row.text(0), stored_text_list(row.view(1)));
    for (auto& [stream, codes] : schedules) {
        if (std::erase(codes, connection) == 0) continue;
        db.run("UPDATE _tavro_connector_schedule SET connections=? WHERE connector=? AND stream=?",
               text_list_json(codes), connector, stream);
        if (codes.empty()) stop_schedule(db, connector, stream, kNoConnectionLeft);
    }
}

void resume_schedules_of_connection(db::Connection& db, std::string_view connector, std::string_view connection) {
    for (const auto& stream :
         db.texts("SELECT stream FROM _tavro_connector_schedule WHERE connector=? AND (enabled=1 OR pause=?)",
                  connector, kRefusedRun)) {
        if (!contains(scheduled_connections(db, connector, stream), connection)) continue;
        db.run(
            "UPDATE _tavro_connector_schedule SET enabled=1, next_run=datetime('now'), unfinished=0, pause=NULL, "
            "paused_reason=NULL WHERE connector=? AND stream=?",
            connector, stream);
    }
}

void forget_last_status(db::Connection& db, std::string_view connector, std::string_view stream) {
    db.run("UPDATE _tavro_connector_schedule SET last_status=NULL WHERE connector=? AND stream=?", connector, stream);
}

std::vector<std::string> schedules_stopped(db::Connection& db, const VisibleStreams& visible) {
    std::vector<std::string> stopped;
    const auto scheduled = scheduled_streams(db);
    for (auto& row : db.query("SELECT connector, stream FROM _tavro_connector_schedule "
                              "WHERE enabled=0 AND pause IN (?,?) ORDER BY connector, stream",
                              kRefusedRun, kChanged.name)) {
        const auto stream = scheduled.find({row.text(0), row.text(1)});
        if (stream == scheduled.end() || !visible.shows(row.text(0), row.text(1))) continue;
        const auto reason = paused_reason(db, stream->second);
        stopped.push_back(fmt::format("{}.{}: {}", row.view(0), row.view(1), reason.get<std::string>()));
    }
    return stopped;
}

std::vector<std::string> schedules_cut_short(db::Connection& db, const VisibleStreams& visible) {
    std::vector<std::string> cut_short;
    for (auto& row : db.query("SELECT connector, stream, last_status FROM _tavro_connector_schedule "
                              "WHERE enabled=1 AND unfinished>0 AND last_status<>'ok' ORDER BY connector, stream"))
        if (visible.shows(row.text(0), row.text(1)))
            cut_short.push_back(fmt::format("{}.{} ({})", row.view(0), row.view(1), row.view(2)));
    return cut_short;
}

std::vector<DueSchedule> take_due_schedules(Store& store) {
    if (due_schedules(*store_reader(store)).empty()) return {};
    return with_writer(store, "system", [](db::Connection& db) {
        auto due = due_schedules(db);
        for (const auto& [connector, stream] : due) {
            db.run(
                "UPDATE _tavro_connector_schedule SET next_run=datetime('now', '+' || every_minutes || ' minutes'), "
                "unfinished=unfinished+1 WHERE connector=? AND stream=?",
                connector, stream);
        }
        return due;
    });
}

void resume_schedules(db::Connection& db) {
    db.run(fmt::format("UPDATE _tavro_connector_schedule SET {} WHERE enabled=1 AND unfinished>0", kSoon));
}

bool schedule_enabled(db::Connection& db, std::string_view connector, std::string_view stream) {
    return db.count("SELECT enabled FROM _tavro_connector_schedule WHERE connector=? AND stream=?", connector,
                    stream) == 1;
}

void record_scheduled_run(Store& store, const DueSchedule& schedule, std::string_view status, ScheduledEnd end) {
    const auto plan = end == ScheduledEnd::cut_short ? kSoon : "unfinished=0";
    with_writer(store, "system", [&](db::Connection& db) {
        db.run(fmt::format("UPDATE _tavro_connector_schedule SET last_run=datetime('now'), last_status=?, {} "
                           "WHERE connector=? AND stream=?",
                           plan),
               status, schedule.connector, schedule.stream);
        if (end == ScheduledEnd::refused) stop_schedule(db, schedule.connector, schedule.stream, status);
    });
}

}  // namespace tavro
