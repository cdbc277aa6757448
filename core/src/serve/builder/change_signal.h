#pragma once

#include <condition_variable>
#include <map>
#include <mutex>
#include <string>

#include "base/cancel.h"

namespace tavro {

// Wakes the calls that wait for a builder session to change. A change wakes only those of its own session.
class BuilderSignal {
  public:
    // Hears of every change from its construction on, so it is made before the session is read.
    class Watch {
      public:
        Watch(BuilderSignal& signal, const std::string& session);
        ~Watch();
        Watch(const Watch&) = delete;
        Watch& operator=(const Watch&) = delete;

        // True when the session changed since the last wait. False at the deadline and when the flag is raised.
        bool wait(Deadline deadline, const std::stop_token& cancel);

      private:
        friend class BuilderSignal;

        BuilderSignal& signal_;
        std::multimap<std::string, Watch*>::iterator entry_;
        std::condition_variable_any woken_;
        bool changed_ = false;
    };

    void notify(const std::string& session);

  private:
    std::mutex mutex_;
    std::multimap<std::string, Watch*> watches_;
};

}  // namespace tavro
