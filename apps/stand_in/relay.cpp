#include "stand_in/relay.h"

#include <utility>

namespace tavro::stand_in {

namespace {

constexpr int kReplaced = 4000;

}  // namespace

net::Response Relays::accept(const net::Request& request, const std::string& account) {
    const auto opened = [this, account, number = request.connection](const std::shared_ptr<net::WebSocket>& socket) {
        keep_newer(account, {number, socket});
    };
    return net::accept_websocket(request, {.on_open = opened});
}

void Relays::keep_newer(const std::string& account, Connection opened) {
    const std::lock_guard lock(mutex_);
    auto& newest = newest_[account];
    const auto older = opened.number < newest.number ? opened : std::exchange(newest, opened);
    if (const auto socket = older.socket.lock()) socket->close(kReplaced);
}

void Relays::ping_all() {
    const std::lock_guard lock(mutex_);
    for (const auto& [account, connection] : newest_)
        if (const auto socket = connection.socket.lock()) socket->send(R"({"type":"ping"})");
}

}  // namespace tavro::stand_in
