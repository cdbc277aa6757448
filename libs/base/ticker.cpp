#include "base/ticker.h"

namespace tavro {

Ticker::Ticker(std::function<std::chrono::milliseconds()> period, std::function<void()> work)
    : thread_([this, period = std::move(period), work = std::move(work)] {
          std::unique_lock lock(mutex_);
          while (!wake_.wait_for(lock, period(), [&] { return stopping_; })) {
              lock.unlock();
              work();
              lock.lock();
          }
      }) {}

Ticker::~Ticker() {
    {
        std::lock_guard lock(mutex_);
        stopping_ = true;
    }
    wake_.notify_all();
    thread_.join();
}

}  // namespace tavro
