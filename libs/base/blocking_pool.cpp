#include "base/blocking_pool.h"

#include "base/error.h"
#include "base/thread.h"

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
    if (idle_ >= waiting_.size() || threads_ >= limit_) {
        wake_.notify_one();
        return true;
    }
    try {
        Thread([this] { work(); }).detach();
        ++threads_;
    } catch (const Error&) {
        // The system gives no more threads: a running one takes the job when it is free.
        if (threads_ == 0) {
            waiting_.pop_back();
            return false;
        }
    }
    return true;
}

void BlockingPool::work() {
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
    --threads_;
    // Notified under the lock: the pool may be gone as soon as the lock is released.
    ended_.notify_all();
}

void BlockingPool::stop() {
    std::unique_lock lock(mutex_);
    stopping_ = true;
    waiting_.clear();
    wake_.notify_all();
    ended_.wait(lock, [&] { return threads_ == 0; });
}

}  // namespace tavro
