#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>

#include "net/websocket.h"

namespace tavro::test {

// A test's end of a WebSocket, on either side: it keeps what arrives until the test asks for it. Every wait fails
// after kPatience.
class Conversation : public std::enable_shared_from_this<Conversation> {
  public:
    // Sees each text first, and may answer it. True when it has dealt with the text, which is then not kept.
    using Responder = std::function<bool(net::WebSocket&, const std::string& text)>;

    explicit Conversation(Responder responder = {}) : responder_(std::move(responder)) {}

    // The limits, with handlers that report to this conversation.
    net::WebSocket::Options keeping(net::WebSocket::Options limits = kGenerousLimits);

    // Waits until the socket is open.
    net::WebSocket& socket();
    bool send(std::string text) { return socket().send(std::move(text)); }
    // The next text. Fails when the socket has ended and none is left.
    std::string receive();
    net::WebSocket::End wait_for_end();

    static inline const net::WebSocket::Options kGenerousLimits{.message_limit = 256 * 1024 * 1024,
                                                                .silence_limit = std::chrono::hours(1)};

  private:
    std::unique_lock<std::mutex> wait_until(std::string_view what, const std::function<bool()>& happened);

    const Responder responder_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::shared_ptr<net::WebSocket> socket_;
    std::deque<std::string> texts_;
    std::optional<net::WebSocket::End> end_;
};

// Calls WebSockets for a test. Its end closes them.
class SocketCaller {
  public:
    // The address may begin with "http", as those of Peer and ServerProcess do. Fails with a ClientError.
    std::shared_ptr<Conversation> call(std::string url, net::Headers headers = {},
                                       Conversation::Responder responder = {});

  private:
    BlockingPool pool_;
    net::WebSocketClient client_{pool_};
};

}  // namespace tavro::test
