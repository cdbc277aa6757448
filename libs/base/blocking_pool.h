#pragma once

#include <chrono>
#include <compare>
#include <condition_variable>
#include <cstddef>
#include <deque>
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "base/thread.h"

namespace tavro {

// What a job counts towards, such as the person who asked for it. A job starts while those that run of all its shares,
// each counted `weight` times, are together fewer than the threads that are free, and else waits without a thread.
// Alone, a share of weight 1 gets half of the pool and one of 2 a third. Where several have a share in common, they
// leave room in it for whoever comes new, since they count their own shares too.
struct PoolShare {
    std::string name;
    std::size_t weight = 1;
    auto operator<=>(const PoolShare&) const = default;
};
using PoolShares = std::vector<PoolShare>;

// Runs work that waits: SQL, scripts, providers, people. It grows, because jobs wait for other jobs and a fixed pool
// would lock up: a job starts at once while fewer than `limit` run and each of its shares has room. Idle threads end
// after 10 seconds.
class BlockingPool {
  public:
    explicit BlockingPool(std::size_t limit = 512) : limit_(limit) {}
    // Waits for running jobs; jobs not yet started are dropped.
    ~BlockingPool();
    BlockingPool(const BlockingPool&) = delete;
    BlockingPool& operator=(const BlockingPool&) = delete;

    // The job must not throw. False when the pool is stopping: the job then never runs.
    bool post(std::function<void()> job, const PoolShares& shares = {});

    // As the destructor: running jobs end, waiting ones are dropped, new ones are refused. Afterwards no thread is
    // left, so none frees its thread-local values while the process exits.
    void stop();

  private:
    using Clock = std::chrono::steady_clock;
    using Threads = std::list<Thread>;
    struct Job {
        std::function<void()> run;
        PoolShares shares;
        Clock::time_point arrived;
    };
    using Line = std::deque<Job>;

    // All of these are called under the mutex.
    bool has_room(const PoolShares& shares) const;
    bool start(Job job);
    void leave(const PoolShares& shares);
    Line* next_line();

    void work(Threads::iterator self);

    const std::size_t limit_;
    std::mutex mutex_;
    std::condition_variable wake_;
    std::condition_variable ended_;
    Line starting_;                             // for the next thread that is free
    std::map<PoolShares, Line> lines_;          // whose shares have no room; none is empty
    std::map<std::string, std::size_t> taken_;  // by each share's name, the jobs that run or are about to
    std::size_t started_ = 0;
    Threads threads_;
    // A thread cannot join itself: each one that ends joins the one that ended before it, and `stop` joins the last.
    Thread last_ended_;
    std::size_t idle_ = 0;
    bool stopping_ = false;
};

}  // namespace tavro
