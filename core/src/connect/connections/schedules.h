#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/error.h"
#include "base/json.h"
#include "definitions/connector.h"
#include "definitions/visible_streams.h"
#include "policy/caller.h"
#include "store/store.h"

// A stream declares how often it wants to run, and a person switches that on. The approval holds for one version of
// the connector, after a clean dry run of it.
namespace tavro {

// For the transaction that stores a new version: switches the connector's schedules off, gives every stream a row, and
// deletes the rows of the streams that are gone. Gives the streams whose schedule was on and can be enabled again.
std::vector<std::string> reset_stream_schedules(db::Connection& db, std::string_view connector,
                                                const ConnectorSpec& spec);

// Why a stream's schedule is off, in a sentence; null when it declares none, or nothing is known of that.
Json paused_reason(db::Connection& db, const StreamSpec& stream);

// {schedules, note}, of one connector or of all. Needs `read`.
Json connector_schedule_status(const Caller& caller, const std::optional<std::string>& connector);

// Records that an agent asks for the schedule; never switches it on. Needs `write`.
Json connector_schedule_request_enable(const Caller& caller, std::string_view connector, std::string_view stream,
                                       std::string_view public_address);

struct ScheduleRequest {
    std::string connector;
    std::string stream;
    std::string since;
};
// The requests of agents on which no person has decided yet, though they can.
std::vector<ScheduleRequest> requested_schedules(db::Connection& db, const VisibleStreams& visible);

// The stream has no clean dry run in the connector's present version.
class NotTried : public Error {
  public:
    using Error::Error;
};

struct ScheduleSwitch {
    std::string connector;
    std::string stream;
    bool enable;
    // Of the connector, as the person read it; null when the person names none. Refused when it is not the current one.
    Json version;
};
// The decision of a person who manages the workspace and sees the whole connector. A schedule that is switched on is
// due at once. Gives the status of the connector's schedules.
Json schedule_set(const Caller& caller, const ScheduleSwitch& request);

// The same person chooses the connections. Without a list the schedule runs with every connection, also with those that
// are added later.
Json schedule_set_connections(const Caller& caller, std::string_view connector, std::string_view stream,
                              const std::optional<std::vector<std::string>>& connections);

// The connections that a stream's schedule runs with, in the order of `connection_codes`.
std::vector<std::string> scheduled_connections(db::Connection& db, std::string_view connector, std::string_view stream);

struct ScheduleConnectionOptions {
    Json connections;  // [{connection, label}] of `scheduled_connections`
    bool named;        // the schedule names them
};
ScheduleConnectionOptions schedule_connection_options(db::Connection& db, std::string_view connector,
                                                      std::string_view stream);

// For the transaction that removes a connection: takes it out of the schedules that name it, and pauses those that are
// left with none.
void end_schedules_of_connection(db::Connection& db, std::string_view connector, std::string_view connection);

// For the transaction in which a person renews the sign-in of a connection: the schedules that run with it are due at
// once, also those that went off because it was refused. A person has enabled them for this version.
void resume_schedules_of_connection(db::Connection& db, std::string_view connector, std::string_view connection);

// For the transaction that gives a stream another table: how its last scheduled run went is of the earlier one.
void forget_last_status(db::Connection& db, std::string_view connector, std::string_view stream);

// Why schedules went off that nobody switched off: "<connector>.<stream>: <reason>".
std::vector<std::string> schedules_stopped(db::Connection& db, const VisibleStreams& visible);

// The schedules whose last run was cut short: "<connector>.<stream> (<how it ended>)".
std::vector<std::string> schedules_cut_short(db::Connection& db, const VisibleStreams& visible);

// ---- for the scheduler

struct DueSchedule {
    std::string connector;
    std::string stream;
};
// Moves the next run of every due schedule one period on from now, so that missed periods give one run. A run further
// ahead than that was planned while the clock stood wrong, and is due. Does not take the writer when nothing is due.
std::vector<DueSchedule> take_due_schedules(Store& store);

// For the opening of a workspace: has those schedules run again soon whose run an earlier process did not finish.
void resume_schedules(db::Connection& db);

bool schedule_enabled(db::Connection& db, std::string_view connector, std::string_view stream);

// The status of a schedule that is limited to connections which are all gone.
inline constexpr std::string_view kNoConnectionLeft =
    "refused: none of its connections is left: a person chooses others and enables the schedule again";

enum class ScheduledEnd {
    finished,
    cut_short,  // by a stop or by the network: due again within 15 minutes, sooner after the first time
    refused,    // for good, so the schedule is switched off, and the status is the reason of that
};
void record_scheduled_run(Store& store, const DueSchedule& schedule, std::string_view status, ScheduledEnd end);

}  // namespace tavro
