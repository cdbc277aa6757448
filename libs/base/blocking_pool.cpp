#include "base/blocking_pool.h"

#include "base/error.h"

namespace tavro {

namespace {
constexpr auto kIdleTime = std::chrono::seconds(10);
}

BlockingPool::~BlockingPool() { stop(); }

bool BlockingPool::post(std::function<void()> job) {
    std::lock_guard lock(mutex_);
    if (stopping_) return false;
    waiting_.push_back(std::move(job));
    // An idle thread counts for one waiting job only: two jobs may arrive before it wakes.
    if (idle_ >= waiting_.size() || threads_.size() >= limit_) {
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
            waiting_.pop_back();
            return false;
        }
    }
    return true;
}

void BlockingPool::work(Threads::iterator self) {
    std::unique_lock lock(mutex_);
    while (true) {
        if (waiting_.empty() && !stopping_) {
            ++idle_;
            const bool woken = wake_.wait_for(lock, kIdleTime, [&] { return !waiting_.empty() || stopping_; });
            --idle_;
            if (!woken) break;
        }
        if (stopping_) break;
        auto job = std::move(waiting_.front());
        waiting_.pop_front();
        lock.unlock();
        job();
        job = nullptr;
        lock.lock();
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
    waiting_.clear();
    wake_.notify_all();
    ended_.wait(lock, [&] { return threads_.empty(); });
    last_ended_.join();
}

}  // namespace tavro
