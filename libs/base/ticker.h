#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>

namespace tavro {

// Sleeps, works, and sleeps again on a thread of its own, until it is destroyed; work under way is finished first. The
// period is asked before every sleep. The work must not throw.
class Ticker {
  public:
    Ticker(std::function<std::chrono::milliseconds()> period, std::function<void()> work);
    ~Ticker();

  private:
    std::mutex mutex_;
    std::condition_variable wake_;
    bool stopping_ = false;
    std::thread thread_;
};

}  // namespace tavro
