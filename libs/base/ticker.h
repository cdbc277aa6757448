#pragma once

#include <chrono>
#include <functional>

#include "base/cancel.h"
#include "base/thread.h"

namespace tavro {

// Sleeps, works, and sleeps again on a thread of its own. No work begins once the flag is raised or the ticker is being
// destroyed; the destructor waits for work under way. The period is asked before every sleep. A failure of the work is
// logged under the ticker's name, and the next tick comes all the same.
class Ticker {
  public:
    Ticker(const char* name, std::stop_token stop, std::function<std::chrono::milliseconds()> period,
           std::function<void()> work);
    ~Ticker() { stop_.raise(); }

  private:
    CancelFlag stop_;
    Thread thread_;
};

}  // namespace tavro
