#include "base/blocking_pool.h"

#include "base/error.h"

namespace tavro {

namespace {
constexpr auto kIdleTime = std::chrono::seconds(10);
}

BlockingPool::~BlockingPool() { stop(); }

bool BlockingPool::post(std::function<void()> job, const PoolShares& shares) {
    std::lock_guard lock(mutex_);
    if (stopping_) return false;
    Job posted{std::move(job), shares, Clock::now()};
    if (has_room(shares)) return start(std::move(posted));
    lines_[shares].push_back(std::move(posted));
    return true;
}

bool BlockingPool::has_room(const PoolShares& shares) const {
    std::size_t taken = 0;
    for (const auto& share : shares)
        if (const auto jobs = taken_.find(share.name); jobs != taken_.end()) taken += jobs->second * share.weight;
    return taken < limit_ - started_;
}

bool BlockingPool::start(Job job) {
    ++started_;
    for (const auto& share : job.shares) ++taken_[share.name];
    starting_.push_back(std::move(job));
    // An idle thread counts for one job only: two jobs may start before it wakes.
    if (idle_ >= starting_.size() || threads_.size() >= limit_) {
        wake_.notify_one();
        return true;
    }
    const auto thread = threads_.emplace(threads_.end());
    try {
        *thread = Thread([this, thread] { work(thread); });
    } catch (const Error&) {
        threads_.erase(thread);
        // The system gives no more threads: a running one takes the job when it is free.
        if (threads_.empty()) {
            const auto refused = std::move(starting_.back());
            starting_.pop_back();
            leave(refused.shares);
            return false;
        }
    }
    return true;
}

void BlockingPool::leave(const PoolShares& shares) {
    --started_;
    for (const auto& share : shares)
        if (--taken_[share.name] == 0) taken_.erase(share.name);
}

// The one whose first job has waited longest, of those that may start. Null when there is none.
BlockingPool::Line* BlockingPool::next_line() {
    Line* next = nullptr;
    for (auto& [shares, line] : lines_)
        if ((!next || line.front().arrived < next->front().arrived) && has_room(shares)) next = &line;
    return next;
}

void BlockingPool::work(Threads::iterator self) {
    std::unique_lock lock(mutex_);
    while (true) {
        ++idle_;
        while (auto* line = next_line()) {
            auto job = std::move(line->front());
            line->pop_front();
            if (line->empty()) lines_.erase(job.shares);
            start(std::move(job));
        }
        const auto is_woken = [&] { return !starting_.empty() || stopping_; };
        const bool woken = is_woken() || wake_.wait_for(lock, kIdleTime, is_woken);
        --idle_;
        if (!woken || stopping_) break;
        auto job = std::move(starting_.front());
        starting_.pop_front();
        lock.unlock();
        job.run();
        job.run = nullptr;
        lock.lock();
        leave(job.shares);
    }
    Thread ended_before = std::exchange(last_ended_, std::move(*self));
    threads_.erase(self);
    ended_.notify_all();
    lock.unlock();
    ended_before.join();
}

void BlockingPool::stop() {
    std::unique_lock lock(mutex_);
    stopping_ = true;
    starting_.clear();
    lines_.clear();
    wake_.notify_all();
    ended_.wait(lock, [&] { return threads_.empty(); });
    last_ended_.join();
}

}  // namespace tavro
