#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/cancel.h"
#include "base/json.h"
#include "base/thread.h"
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
    // From here on events are sent and the flag is read every minute.
    void start();

    void tool_called(std::string_view tool, std::string_view outcome, std::chrono::milliseconds duration,
                     std::string_view why);

    // False for an action or outcome that is not on the list; on or off makes no difference to that.
    bool app_action(std::string_view action, std::string_view outcome);
    bool console_action(std::string_view action, std::string_view outcome);

    // The flag `mcp_require_why`: whether agents must give a reason for every tool call.
    bool require_why() const { return require_why_; }

  private:
    struct Message {
        std::string url, body;
    };
    void capture(const char* event, Json properties, const char* source);
    void work();
    void read_flag();
    // The answer, when it is JSON.
    std::optional<Json> post(const Message& message);

    const std::optional<TelemetryProject> project_;
    net::HttpClient& http_;
    CancelFlag stop_;
    std::atomic<bool> require_why_ = false;
    std::mutex mutex_;
    std::condition_variable_any wake_;
    std::deque<Message> waiting_;
    Thread worker_;
};

}  // namespace tavro
