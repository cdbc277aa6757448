#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>

#include "base/cancel.h"
#include "base/thread.h"
#include "core/engine.h"

namespace tavro::desktop {

// Delivers usage events to the server, in their order, on one thread. Nobody waits for a delivery.
class UsageEvents {
  public:
    explicit UsageEvents(Engine& engine);
    ~UsageEvents() { stop_.raise(); }

    // An event that cannot be delivered is held for the next flush; with 50 held, it is dropped.
    void track(std::string action, std::string outcome);
    // Tries each held event once more.
    void flush_pending_events();

  private:
    struct Event {
        std::string action;
        std::string outcome;
    };
    void work();
    bool deliver(const Event& event);

    Engine& engine_;
    std::mutex mutex_;
    std::condition_variable_any wake_;
    std::deque<Event> queued_;
    bool flush_asked_ = false;
    CancelFlag stop_;
    Thread thread_;
};

}  // namespace tavro::desktop
