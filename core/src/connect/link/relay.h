#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "base/thread.h"
#include "link/relay_connection.h"
#include "link/vendor_account.h"

namespace tavro {

// The relay that belongs to an account service.
std::string relay_address(std::string account_service);

// Keeps one WebSocket open to the vendor's relay, through which hosted agents reach this server. A lost connection is
// opened again, unless the relay says that another server of the account has taken its place.
class Relay {
  public:
    struct Times {
        std::chrono::milliseconds handshake{10'000};
        std::chrono::milliseconds silence{70'000};
        // The wait before the next attempt doubles from the first to the longest.
        std::chrono::milliseconds first_wait{2'000};
        std::chrono::milliseconds longest_wait{60'000};
    };
    // Asked before each attempt, and may wait. The relay stops when nobody is signed in, and tries again later when
    // there is only no token. It is told which token the relay has just refused, or nothing. A connection ends with the
    // sign-in that opened it.
    using AccessSource = std::function<std::optional<AccountAccess>(std::string_view refused)>;

    Relay(std::string address, AccessSource access, net::HttpClient& http, std::stop_token stop, Times times);
    ~Relay() { stop(); }

    // Does nothing while the relay runs.
    void connect(const LocalServer& local);
    // When this returns, the connection and its streams are closing, and the status stays "stopped".
    void stop();
    // "stopped", "connecting", "connected" or "replaced".
    std::string_view status() const;

  private:
    enum class Status { stopped, connecting, connected, replaced };
    enum class Attempt { failed, refused, lost, replaced };

    // Both give the status in which the relay ends.
    Status run(const LocalServer& local, const std::stop_token& cancel);
    Status keep_connected(const LocalServer& local, const std::stop_token& cancel);
    Attempt hold_connection(const AccountAccess& access, const LocalServer& local, const std::stop_token& cancel);
    void report(Status status, const std::stop_token& cancel);

    const std::string address_;
    const AccessSource access_;
    const Times times_;
    RelayServices services_;

    // Held through `connect` and `stop`, which wait for the thread's end.
    std::mutex switching_;
    // Held to change the status, so that a thread that was cancelled reports nothing after `stop` has.
    std::mutex mutex_;
    std::atomic<Status> status_ = Status::stopped;
    std::optional<CancelFlag> cancel_;
    Thread thread_;
};

}  // namespace tavro
