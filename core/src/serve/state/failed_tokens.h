#pragma once

#include <chrono>
#include <deque>
#include <mutex>

namespace tavro {

// Slows the guessing of tokens: remembers the wrong ones of the last minute.
class FailedTokens {
  public:
    explicit FailedTokens(std::chrono::steady_clock::duration window = std::chrono::seconds(60)) : window_(window) {}

    void add() {
        if (const std::lock_guard lock(mutex_); recent() < kLimit) times_.push_back(std::chrono::steady_clock::now());
    }
    bool too_many() {
        const std::lock_guard lock(mutex_);
        return recent() >= kLimit;
    }

  private:
    static constexpr std::size_t kLimit = 10;

    std::size_t recent() {
        const auto oldest = std::chrono::steady_clock::now() - window_;
        while (!times_.empty() && times_.front() <= oldest) times_.pop_front();
        return times_.size();
    }

    const std::chrono::steady_clock::duration window_;
    std::mutex mutex_;
    std::deque<std::chrono::steady_clock::time_point> times_;
};

}  // namespace tavro
