#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <stop_token>
#include <string_view>

#include "base/json.h"
#include "db/limits.h"
#include "policy/caller.h"
#include "policy/caller_reader.h"
#include "store/store.h"

namespace tavro {

// One read-only statement whose text comes from an agent, under the caller's `read` right, hidden entries and access
// policy: at most `cap` rows (1 to 5000) and 16 MB, in 5 seconds. Gives {columns, rows, row_count, truncated,
// elapsed_ms, ...}, and `behind` where it read a persisted view that is behind its tables. The parameters are a JSON
// array, bound by position. A cancel ends the statement with an error.
Json sql_guard_read(const Caller& caller, std::string_view sql, const Json& parameters, std::uint64_t cap,
                    std::stop_token cancel = {});

// Such a statement with any number of rows.
struct GuardedQuery {
    std::string_view sql;
    const Json& parameters;
    // Gets the statement before its first row, and makes the answer. A second call begins the answer anew.
    std::function<Json(db::Statement&)> answer;
    std::stop_token cancel = {};
    std::chrono::milliseconds time = db::kQueryTime;
};
Json sql_guard_read(const Caller& caller, const GuardedQuery& query);

// A value as answers show it: a long text is cut, and of a blob only the size is told.
Json shown_value(const db::Value& value);
// Whether the value may be what such an answer shows in place of another one.
bool may_be_shortened(const db::Value& value);

// Runs several reads like sql_guard_read on one connection, for a caller who is bound by policies.
class PolicyReader {
  public:
    explicit PolicyReader(const Caller& caller);

    Json read(std::string_view sql, const Json& parameters, std::uint64_t cap, std::stop_token cancel = {});
    Json read(const GuardedQuery& query);

  private:
    CallerReader caller_;
};

}  // namespace tavro
