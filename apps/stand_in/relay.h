#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "net/websocket.h"

namespace tavro::stand_in {

inline constexpr auto kPingPeriod = std::chrono::seconds(25);

// The relay connection of each account. Nobody gets a way to a server's /mcp or /hub through it, since anybody can sign
// in here.
class Relays {
  public:
    // The new connection replaces the account's older one, which is closed.
    net::Response accept(const net::Request& request, const std::string& account);
    void ping_all();

    // Has the account's server answer a GET of this path and query. Absent when no server is connected, or its answer
    // does not come.
    std::optional<net::Response> get(const std::string& account, const std::string& target,
                                     const std::stop_token& stop);

  private:
    struct Connection {
        std::uint64_t number = 0;  // tells the older one even when two open at the same moment
        std::weak_ptr<net::WebSocket> socket;
    };
    void keep_newer(const std::string& account, Connection opened);
    void take_answer(std::uint64_t connection, const std::string& text);
    void give_up_on(std::uint64_t connection);

    // A request that was sent down a connection.
    struct Waiting {
        std::uint64_t connection;
        bool ended = false;
        std::optional<net::Response> answer = {};
    };

    std::atomic<std::uint64_t> last_number_ = 0;
    std::mutex mutex_;
    std::map<std::string, Connection> newest_;
    std::int64_t last_id_ = 0;
    std::map<std::int64_t, Waiting> waiting_;
    std::condition_variable_any ended_;
};

}  // namespace tavro::stand_in
