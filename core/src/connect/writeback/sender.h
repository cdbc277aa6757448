#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <utility>

#include "base/blocking_pool.h"
#include "base/cancel.h"
#include "base/growing_pause.h"
#include "outbox/sending.h"

namespace tavro {

struct Providers;

// Sends what waits in the outboxes of all workspaces. Each connection has a line of its own, so a silent provider holds
// up nobody else's changes. People take turns in each stream: the next change is that of whoever had their turn longest
// ago, on whatever connection.
class OutboxSender {
  public:
    OutboxSender(Providers& providers, std::stop_token stop) : providers_(providers), stop_(std::move(stop)) {}

    // Has each line of the workspace that is not busy send what is due, as far as the streams' rates allow, and does
    // not wait for it. Never fails: what is no outcome of an entry is logged. After a stop no line takes another entry.
    void tick(Store& store);

    // Returns once no line is busy.
    void finish();

  private:
    struct Line {
        bool busy = false;
        // The provider is out of reach, or the entries cannot be read.
        GrowingPause pause;
        Deadline next_try = {};

        void rest(std::chrono::milliseconds time);
    };
    using LineKey = std::pair<std::string, OutboxLine>;  // the workspace comes first
    struct Stream {
        Deadline last_turn = Deadline::min();
        std::map<std::string, Deadline> last_turns = {};  // by person
        std::set<std::string> waiting = {};  // who has asked in vain since the last turn, and asks again for the next
    };

    void start(Store& store, const OutboxLine& line);
    void run(Store& store, const OutboxLine& name, Line& line);
    // Gives the moment at which the line can go on; absent when nothing more is due, or when it has to rest.
    std::optional<Deadline> send_due_entries(Store& store, const OutboxLine& name, Line& line);
    // Gives the moment to ask again when the stream's next turn has not come, or is somebody else's.
    std::optional<Deadline> take_turn(const std::string& stream, const std::string& person,
                                      std::int64_t rate_per_minute);

    Providers& providers_;
    const std::stop_token stop_;

    std::mutex mutex_;  // guards all below; the rest of a busy line belongs to its thread
    std::condition_variable ended_;
    std::map<LineKey, Line> lines_;
    std::size_t busy_ = 0;
    // By "<connector>.<stream>", whatever the workspace.
    std::map<std::string, Stream> streams_;

    // Its own, so that no number of silent providers takes the threads of those who call the server.
    BlockingPool pool_;
};

}  // namespace tavro
