#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "db/connection.h"
#include "definitions/visible_streams.h"

namespace tavro {

// Why a run did not bring everything, where that is no fault of the connector: the service was silent or answered that
// it could not (5xx), it needs another secret or a new sign-in from a person, or a person or the end of the server
// stopped the run.
inline constexpr std::string_view kUnanswered = "unanswered", kNeedsSignIn = "sign_in", kInterrupted = "interrupted";

// How the last real runs of a stream went, one entry for each connection that its schedule runs with and that has run,
// as people read it:
//
//   {connection, status, at, why, cause, since, last_ok, running}
//
// `status` and `at` are those of the last run that has ended. `why` is null after a good one, and after one that lacked
// a sign-in which works since. Otherwise `since` is when the first run after the last good one began, and `last_ok`
// when that began, if there was any; `cause` is one of those above, or null. The reason may quote a record, so the
// stream must be one that `visible` shows.
Json last_runs(db::Connection& db, const VisibleStreams& visible, std::string_view connector, std::string_view stream);

// The one run by which a whole stream is judged. A good run of one account does not make up for another one: the last
// run of an account of the schedule counts first if it did not bring everything, and else the newest. The runs of other
// accounts count where the schedule's have none.
struct JudgedRun {
    std::string started;
    std::optional<std::string> status;  // absent for a caller to whom `visible` does not show the run
};
enum class Unended { counts, is_left_out };
// Absent for a stream that has no real run.
std::optional<JudgedRun> judged_run(db::Connection& db, const VisibleStreams& visible, const std::string& connector,
                                    const std::string& stream, Unended unended);

// Inside a write: the connection's sign-in was renewed, or works again. What it had stopped needs nothing more from a
// person, although the next run may be far away.
void settle_missing_sign_in(db::Connection& db, std::string_view connector, std::string_view connection);

}  // namespace tavro
