#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "link/pkce.h"
#include "link/result_page.h"
#include "net/server.h"

namespace tavro {

// One trip of the person's browser to the vendor and back: its secrets, and the listener on this machine to which the
// browser returns. The browser is kept waiting until the outcome is known. It gets the page of `show`, or the refused
// page when this goes without that call.
class BrowserReturn {
  public:
    struct Arrival {
        // Absent when the browser brought none: the person or the service refused.
        std::optional<std::string> code;
    };

    // Fails with "no free local port".
    explicit BrowserReturn(const ResultPage& refused);
    ~BrowserReturn();

    std::string redirect_uri() const;
    const Pkce& pkce() const { return pkce_; }
    const std::string& state() const { return state_; }

    // Absent when the time runs out or the flag is raised before the browser is back.
    std::optional<Arrival> wait(std::chrono::milliseconds patience, const std::stop_token& cancel = {});
    void show(const ResultPage& page) { conclude(oauth_result_response(page)); }

  private:
    net::Plan plan(const net::Request& head);
    net::Response receive(const std::string& query);
    void conclude(const net::Response& page);

    const Pkce pkce_;
    const std::string state_;
    const net::Response refused_;

    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::optional<std::string> query_;  // of the first callback with this trip's state, which alone counts
    std::optional<net::Response> outcome_;

    BlockingPool pool_;
    std::optional<net::Server> listener_;
};

}  // namespace tavro
