#pragma once

#include <chrono>
#include <stop_token>

#include "base/cancel.h"
#include "db/connection.h"
#include "db/memory.h"

// The limits under which SQL from outside is compiled and run: that of an agent, and that which an agent has stored as
// a view, a check, a question or a policy.
namespace tavro::db {

inline constexpr std::chrono::seconds kQueryTime{5};
// For a write, which keeps every other write of the workspace waiting, and for the server's own statements that hold a
// policy's SQL.
inline constexpr std::chrono::seconds kLongTime{30};

// The time of a limit is what the statement's own thread computes, so that a busy machine refuses nothing that a quiet
// one would answer. But nobody waits longer than this many times as much.
inline constexpr int kLongestWait = 3;

// A statement was ended for its time (SQLITE_INTERRUPT), for its size, by a cancel, or because the server stops. The
// message is written for the caller.
class LimitError : public Error {
  public:
    using Error::Error;
};

// From now on the token ends every statement that runs on the connection within limits.
void stop_limited_statements(Connection& db, std::stop_token stop);

// Use it through within_limits. It takes the connection's progress handler, so it does not nest on one connection.
class Limits {
  public:
    Limits(Connection& db, std::chrono::milliseconds time, std::stop_token cancel = {});
    ~Limits();
    Limits(const Limits&) = delete;
    Limits& operator=(const Limits&) = delete;

    // Throws in the place of an error that a limit has caused, whatever SQLite made of it.
    void explain(const Error& error) const;

  private:
    enum class Ended { no, by_time, by_waiting, by_stop, by_cancel };

    Connection& db_;
    const std::chrono::milliseconds time_;
    const std::chrono::nanoseconds computed_before_;
    const Deadline deadline_;
    // A thread's computing time passes no faster than the clock, and costs a call of the kernel. So it is asked for
    // only when a limit may have been reached.
    Deadline next_look_ = {};
    const std::stop_token* const stop_;
    const std::stop_token cancel_;
    int usual_length_ = 0;
    Ended ended_ = Ended::no;
    MemoryAccount memory_;
};

// Gives what the body gives. Its statements end with a LimitError when they have taken that much time together, at a
// value of more than 32 MB, when they are refused memory (db/memory.h), when the server stops, and when `cancel` is
// raised. An interrupted write has undone its whole transaction.
template <typename Body>
auto within_limits(Connection& db, std::chrono::milliseconds time, Body&& body, std::stop_token cancel = {}) {
    Limits limits(db, time, std::move(cancel));
    try {
        return body();
    } catch (const Error& error) {
        limits.explain(error);
        throw;
    }
}

}  // namespace tavro::db
