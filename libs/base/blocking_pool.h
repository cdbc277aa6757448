#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <deque>
#include <functional>
#include <list>
#include <mutex>

#include "base/thread.h"

namespace tavro {

// Runs work that waits: SQL, scripts, providers, people. It grows, because jobs wait for other jobs and a fixed pool
// would lock up: a job starts at once while fewer than `limit` run. Idle threads end after 10 seconds.
class BlockingPool {
  public:
    explicit BlockingPool(std::size_t limit = 512) : limit_(limit) {}
    // Waits for running jobs; jobs not yet started are dropped.
    ~BlockingPool();
    BlockingPool(const BlockingPool&) = delete;
    BlockingPool& operator=(const BlockingPool&) = delete;

    // The job must not throw. False when the pool is stopping: the job then never runs.
    bool post(std::function<void()> job);

    // As the destructor: running jobs end, waiting ones are dropped, new ones are refused. Afterwards no thread is
    // left, so none frees its thread-local values while the process exits.
    void stop();

  private:
    using Threads = std::list<Thread>;
    void work(Threads::iterator self);

    const std::size_t limit_;
    std::mutex mutex_;
    std::condition_variable wake_;
    std::condition_variable ended_;
    std::deque<std::function<void()>> waiting_;
    Threads threads_;
    // A thread cannot join itself: each one that ends joins the one that ended before it, and `stop` joins the last.
    Thread last_ended_;
    std::size_t idle_ = 0;
    bool stopping_ = false;
};

}  // namespace tavro
