#pragma once

#include <condition_variable>
#include <cstddef>
#include <mutex>
#include <string>

#include "base/blocking_pool.h"

namespace tavro {

class LiveConnectors;
class WorkspaceRegistry;

// Stores shared sessions in their order on a thread of its own, so that a companion goes on answering calls while a
// workspace's writer is held. A failure is only logged.
class SessionSaver {
  public:
    SessionSaver(WorkspaceRegistry& registry, LiveConnectors& live) : registry_(registry), live_(live) {}
    // Stores what still waits, because the person takes it for shared and the hub forgets it at a stop.
    ~SessionSaver() { wait_until_saved(); }

    // Waits only while 64 shares are not stored yet.
    void save(const std::string& workspace, const std::string& person, const std::string& host);
    void wait_until_saved();

  private:
    void save_now(const std::string& workspace, const std::string& person, const std::string& host);

    WorkspaceRegistry& registry_;
    LiveConnectors& live_;
    std::mutex mutex_;
    std::condition_variable saved_;
    std::size_t unsaved_ = 0;
    BlockingPool thread_{1};
};

}  // namespace tavro
