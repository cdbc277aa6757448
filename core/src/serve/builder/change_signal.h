#pragma once

#include <condition_variable>
#include <mutex>

#include "base/cancel.h"

namespace tavro {

// Wakes the calls that wait for a builder session to change. Each then reads its own again.
class BuilderSignal {
  public:
    void notify() {
        const std::lock_guard lock(mutex_);
        ++changes_;
        changed_.notify_all();
    }

    // So many changes there were so far. Asked before the session is read, it loses none that comes in between.
    std::int64_t changes() {
        const std::lock_guard lock(mutex_);
        return changes_;
    }

    // True once there were more. False at the deadline and when the flag is raised.
    bool wait_for_more(std::int64_t than, Deadline deadline, const std::stop_token& cancel) {
        std::unique_lock lock(mutex_);
        return changed_.wait_until(lock, cancel, deadline, [&] { return changes_ > than; });
    }

  private:
    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::int64_t changes_ = 0;
};

}  // namespace tavro
