#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <stop_token>
#include <string>

namespace tavro {

struct Providers;
class Store;

// Sends what waits in the outboxes, one entry after the other. One thread calls it for all workspaces.
class OutboxSender {
  public:
    OutboxSender(Providers& providers, std::stop_token stop) : providers_(providers), stop_(std::move(stop)) {}

    // Sends up to 20 due entries of one workspace, as far as their streams' rates allow. Never fails: what is no
    // outcome of an entry is logged. After a stop it takes no other entry.
    void tick(Store& store);

  private:
    void send_if_allowed(Store& store, std::int64_t id);
    bool take_turn(const std::string& stream, std::int64_t rate_per_minute);

    Providers& providers_;
    const std::stop_token stop_;
    // By "<connector>.<stream>", whatever the workspace.
    std::map<std::string, std::chrono::steady_clock::time_point> last_sends_;
};

}  // namespace tavro
