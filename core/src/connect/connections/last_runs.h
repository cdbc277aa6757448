#pragma once

#include <string_view>

#include "base/json.h"
#include "db/connection.h"
#include "definitions/visible_streams.h"

namespace tavro {

// The causes of a failed run that are no fault of the connector: the service was silent or answered that it could not
// (5xx), or it needs another secret or a new sign-in from a person.
inline constexpr std::string_view kUnanswered = "unanswered", kNeedsSignIn = "sign_in";

// How the last real runs of a stream went, one entry for each of its connections that has run, as people read it:
//
//   {connection, status, at, why, cause, since, last_ok, running}
//
// `status` and `at` are those of the last run that has ended. `why` is null after a good one. Otherwise `since` is when
// the first run after the last good one began, and `last_ok` when that began, if there was any; `cause` is one of
// those above, or null. The reason may quote a record, so the stream must be one that `visible` shows.
Json last_runs(db::Connection& db, const VisibleStreams& visible, std::string_view connector, std::string_view stream);

}  // namespace tavro
