#pragma once

#include <condition_variable>
#include <cstddef>
#include <mutex>
#include <optional>
#include <string>

#include "base/blocking_pool.h"

namespace tavro {

class LiveConnectors;
class WorkspaceRegistry;

// Stores shared sessions in their order on a thread of its own, so that a companion goes on answering calls while a
// workspace's writer is held. The companion, which hears of no failure, tells the person that their sign-in is shared.
class SessionSaver {
  public:
    struct Failure {
        std::string workspace, host, reason;
    };

    SessionSaver(WorkspaceRegistry& registry, LiveConnectors& live) : registry_(registry), live_(live) {}
    // Stores what still waits, because the person takes it for shared and the hub forgets it at a stop.
    ~SessionSaver() { wait_until_saved(); }

    // Waits only while 64 shares are not stored yet.
    void save(const std::string& workspace, const std::string& person, const std::string& host);
    void wait_until_saved();
    // Why the last share is not stored; absent when it is.
    std::optional<Failure> last_failure();

  private:
    void save_now(const std::string& workspace, const std::string& person, const std::string& host);

    WorkspaceRegistry& registry_;
    LiveConnectors& live_;
    std::mutex mutex_;
    std::condition_variable saved_;
    std::size_t unsaved_ = 0;
    std::optional<Failure> last_failure_;
    BlockingPool thread_{1};
};

}  // namespace tavro
