#pragma once

#include <chrono>
#include <cstddef>
#include <deque>
#include <mutex>

namespace tavro {

// Slows the guessing of tokens: remembers the wrong ones of the last minute.
class FailedTokens {
  public:
    explicit FailedTokens(std::chrono::steady_clock::duration window = std::chrono::seconds(60)) : window_(window) {}

    void add();
    bool too_many();

  private:
    static constexpr std::size_t kLimit = 10;
    void drop_old();

    const std::chrono::steady_clock::duration window_;
    std::mutex mutex_;
    std::deque<std::chrono::steady_clock::time_point> times_;
};

}  // namespace tavro
