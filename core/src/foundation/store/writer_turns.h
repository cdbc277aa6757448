#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "store/store.h"

namespace tavro {

// The lock of a workspace's writer, together with the side writes that wait for it. Every side write has been committed
// by the time all callers have returned, so a stop finds none left.
class WriterTurns {
  public:
    // Commits a batch on the writer. It is called by the lock's holder and must not throw.
    using Commit = std::function<void(const std::vector<SideWrite>&)>;
    WriterTurns(std::size_t most_waiting, Commit commit) : most_waiting_(most_waiting), commit_(std::move(commit)) {}

    // Whoever waits longest comes next. Otherwise a run, which locks again at once, would keep everybody else out.
    void lock();
    // False when the turn has not come after that time. The holder is not told that somebody waits.
    bool lock_within(std::chrono::milliseconds patience);
    // Whether somebody waits for the holder to unlock.
    bool wanted();
    // Commits the side writes that wait, then lets go.
    void unlock();
    void write_aside(SideWrite write);

  private:
    enum class Writer { free, held, committing_batch };

    bool comes_next(std::uint64_t turn) const { return writer_ == Writer::free && turn == next_turn_; }
    void take_turn();
    void skip_given_up();
    void enlist(SideWrite write);
    void commit_and_release(std::unique_lock<std::mutex>& lock);

    const std::size_t most_waiting_;
    const Commit commit_;

    std::mutex mutex_;
    std::condition_variable released_;
    Writer writer_ = Writer::free;
    std::uint64_t last_turn_ = 0, next_turn_ = 0;  // equal while nobody waits in lock()
    std::uint64_t patient_ = 0;                    // callers of lock_within among those who wait
    std::set<std::uint64_t> given_up_;             // turns that are still to come
    // Whether a caller of write_aside stands ready to commit what has arrived since the current batch was taken.
    bool has_successor_ = false;
    std::vector<SideWrite> waiting_;
    std::map<std::string, std::size_t> superseded_at_;  // positions in waiting_, by subject
    std::size_t discarded_ = 0;
};

}  // namespace tavro
