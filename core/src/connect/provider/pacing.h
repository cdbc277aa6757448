#pragma once

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <list>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "base/cancel.h"
#include "connections/token_cache.h"
#include "definitions/headers.h"
#include "net/http.h"

namespace tavro {

// What one answer announces about the provider's limits. Seconds count from the moment it was read.
struct RateLimitHeaders {
    std::optional<std::int64_t> limit;
    std::optional<std::int64_t> remaining;
    std::optional<std::int64_t> reset_in_s;
    std::optional<std::uint64_t> retry_after_s;
};

RateLimitHeaders rate_limit_headers(const net::Headers& headers);

bool tells_of_limits(std::string_view header);

// The counters of one connection since the server started, with the last values that its provider announced.
struct HostNetStats {
    std::optional<std::int64_t> limit;
    std::optional<std::int64_t> remaining;
    std::optional<std::int64_t> reset_in_s;
    std::int64_t requests = 0;
    std::int64_t retries = 0;
    std::int64_t rate_limited = 0;
    std::int64_t waited_ms = 0;

    // What was counted after an earlier copy was taken.
    HostNetStats since(const HostNetStats& earlier) const;
};

// The delay after the try with this index, 0 for the first: that of the first, doubled for each try up to 30 seconds
// and varied by a quarter, and at least what the provider asked for.
std::chrono::milliseconds net_backoff_ms(std::chrono::milliseconds first, int try_index,
                                         std::optional<std::uint64_t> retry_after_s);

// Spaces and counts the requests of each connection. Nobody sleeps under its lock.
class Pacing {
  public:
    // Waits while the provider's window is used up, then for a slot under the declared rate (0: none). People take
    // turns: whoever had their last slot longest ago gets the next one. It is given when it comes and not before, so
    // whoever leaves loses none. The latest call's rate holds for all that wait. False when cancelled.
    //
    // A call that a `sender` makes for the person takes the first turn of either, and counts as a turn of both.
    [[nodiscard]] bool net_pace(const ConnectionKey& key, const std::string& person, std::int64_t per_minute,
                                const std::stop_token& cancel, const std::string& sender = {});

    // A request that got no answer has no status and announces nothing.
    void net_record_answer(const ConnectionKey& key, std::optional<int> status, const RateLimitHeaders& announced);
    void net_count_retry(const ConnectionKey& key, std::chrono::milliseconds delay);

    HostNetStats net_stats_snapshot(const ConnectionKey& key);

  private:
    struct Waiting {
        Deadline& last_of_person;
        Deadline& last_of_sender;  // the person's, when they call themselves
        std::condition_variable_any wake = {};

        Deadline last_slot() const { return std::min(last_of_person, last_of_sender); }
    };
    struct Entry {
        Deadline blocked_until;
        std::chrono::milliseconds interval{};
        Deadline last_slot = Deadline::min();
        std::map<std::string, Deadline> last_slots;  // by person
        std::list<Waiting> waiting;                  // in the order of their arrival
        HostNetStats stats;

        Waiting* next();
        Deadline free_from() const { return std::max(blocked_until, last_slot + interval); }
    };

    std::mutex mutex_;
    std::map<ConnectionKey, Entry> entries_;
};

}  // namespace tavro
