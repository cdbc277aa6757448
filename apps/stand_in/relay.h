#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <mutex>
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

  private:
    struct Connection {
        std::uint64_t number = 0;  // the listener's, which tells the older one even when two open at the same moment
        std::weak_ptr<net::WebSocket> socket;
    };
    void keep_newer(const std::string& account, Connection opened);

    std::mutex mutex_;
    std::map<std::string, Connection> newest_;
};

}  // namespace tavro::stand_in
