#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "base/cancel.h"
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
    void lock() { wait_for_turn(Deadline::max(), /*is_told=*/true); }
    // False when the turn has not come after that time. The holder is not told that somebody waits.
    bool lock_within(std::chrono::milliseconds patience) {
        return wait_for_turn(deadline_after(patience), /*is_told=*/false);
    }
    // Whether somebody waits for the holder to unlock.
    bool wanted();
    // Commits the side writes that wait, then lets go.
    void unlock();
    void write_aside(SideWrite write);

  private:
    enum class Writer { free, held, committing_batch };

    bool wait_for_turn(Deadline end, bool is_told);
    void enlist(SideWrite write);
    void commit_and_release(std::unique_lock<std::mutex>& lock);

    const std::size_t most_waiting_;
    const Commit commit_;

    std::mutex mutex_;
    std::condition_variable released_;
    Writer writer_ = Writer::free;
    // Whether the holder is told, for each one who waits to lock. Whoever came first comes first.
    std::list<bool> line_;
    // Whether a caller of write_aside stands ready to commit what has arrived since the current batch was taken.
    bool has_successor_ = false;
    std::vector<SideWrite> waiting_;
    std::map<std::string, std::size_t> superseded_at_;  // positions in waiting_, by subject
    std::size_t discarded_ = 0;
};

}  // namespace tavro
