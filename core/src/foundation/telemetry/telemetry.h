#pragma once

#include <atomic>
#include <chrono>
#include <optional>
#include <string>
#include <string_view>

#include "base/blocking_pool.h"
#include "base/cancel.h"
#include "base/json.h"
#include "base/ticker.h"
#include "net/client.h"

namespace tavro {

// An analytics project.
struct TelemetryProject {
    std::string key, address;
    std::string environment = "production";  // any other marks the events as tests
};

// Usage events for an analytics project, and the one feature flag read from it. Events name no person, workspace or
// machine. Reporting one only queues it: it never delays or fails the caller.
class Telemetry {
  public:
    // Off without a project. `stop` ends the request that is under way; events that still wait are dropped.
    Telemetry(std::optional<TelemetryProject> project, net::HttpClient& http, std::stop_token stop)
        : project_(std::move(project)), http_(http), stop_(std::move(stop)) {}
    ~Telemetry();
    // From here on the flag is read every minute.
    void start();

    void tool_called(std::string_view tool, std::string_view outcome, std::chrono::milliseconds duration,
                     std::string_view why);

    // False for an action or outcome that is not on the list; on or off makes no difference to that.
    bool app_action(std::string_view action, std::string_view outcome);
    bool console_action(std::string_view action, std::string_view outcome);

    // The flag `mcp_require_why`: whether agents must give a reason for every tool call.
    bool require_why() const { return require_why_; }

  private:
    void capture(const char* event, Json properties, const char* source);
    void read_flag();
    // The answer, when it is JSON.
    std::optional<Json> post(std::string_view path, const std::string& body);

    const std::optional<TelemetryProject> project_;
    net::HttpClient& http_;
    CancelFlag stop_;
    std::atomic<bool> require_why_ = false;
    std::atomic<std::size_t> waiting_ = 0;  // events
    BlockingPool sender_{1};
    std::optional<Ticker> flag_reader_;
};

}  // namespace tavro
