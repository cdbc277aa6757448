#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

#include "base/blocking_pool.h"
#include "net/http.h"

namespace tavro::net {

// An open WebSocket, the same on the accepting and on the calling side. It carries text messages; binary ones are read
// and discarded, and pings are answered. It lives until it ends, whoever holds it. An idle one takes no thread.
//
// Every function may be called from any thread, also from the handlers and after the end.
class WebSocket {
  public:
    static constexpr int kNormalClose = 1000;
    static constexpr int kGoingAway = 1001;
    static constexpr int kInternalError = 1011;

    struct End {
        enum class Cause {
            closed_by_peer,
            closed_here,  // by `close`, or because a handler threw
            stopped,      // the server or the client stopped, and said kGoingAway
            silence,
            too_large,  // a message passed `message_limit`; the peer is told the code 1009
            not_read,   // `queue_limit` was passed
            broken,     // the connection ended without a close frame, or the peer broke the protocol
        };
        Cause cause;
        int code = 0;  // of the close frame that began the end; 0 without one
    };

    // The handlers run on the pool and may wait. Those of one socket run one after the other, and nothing is read
    // meanwhile. One that throws closes the socket. All are optional, and are destroyed at the end.
    struct Options {
        std::size_t message_limit = 8 * 1024 * 1024;
        // Anything that arrives, a ping too, starts this time again.
        std::chrono::milliseconds silence_limit{75'000};
        // How many bytes may wait behind the message that is being sent.
        std::size_t queue_limit = 128 * 1024 * 1024;

        std::function<void(const std::shared_ptr<WebSocket>&)> on_open;
        std::function<void(WebSocket&, std::string text)> on_text;
        // Runs last, exactly once for every socket that was opened.
        std::function<void(const End&)> on_end;
    };

    virtual ~WebSocket() = default;

    // Queues a text, which must be UTF-8, and never waits. False when the socket is closing or has ended.
    virtual bool send(std::string text) = 0;
    // For a sender that should keep pace with the peer: waits until fewer than so many messages are unsent. False when
    // the socket is closing or has ended, and when the flag is raised.
    virtual bool wait_for_room(std::size_t messages, const std::stop_token& cancel) = 0;

    // Sends what is queued and then the code (1000 to 1003, 1007 to 1013, 3000 to 4999). Messages that arrive from here
    // on are discarded. A peer that has not answered within 5 seconds is cut off. Never waits.
    virtual void close(int code = kNormalClose) = 0;

    // Waits until `on_end` has returned; absent when the flag is raised first. Not to be called by a handler.
    virtual std::optional<End> wait_for_end(const std::stop_token& cancel = {}) = 0;
};

// The 400 for a request that does not ask for a WebSocket; absent for one that does.
std::optional<Response> websocket_refusal(const Request& request);

// What a handler of the server answers to go on as a WebSocket; the refusal above when the request asks for none. No
// handler of the options runs when the caller is gone before the handshake is through.
Response accept_websocket(const Request& request, WebSocket::Options options);

// Opens WebSockets to other servers. All of them share one thread, which starts with the first. They are closed when
// the flag is raised or the client goes; the destructor waits for their `on_end`.
class WebSocketClient {
  public:
    struct Call {
        std::string url;  // ws or wss, without user or password
        Headers headers;
        // These two apply to the look-up, the connection, TLS and the handshake, not to the open socket.
        std::chrono::milliseconds timeout{10'000};
        std::stop_token cancel;
    };

    explicit WebSocketClient(BlockingPool& pool, std::stop_token stop = {});
    ~WebSocketClient();

    // Blocks until the handshake is through, so `on_open` may run before or after it returns. Certificates are checked;
    // no proxy is used. Fails with a ClientError: CutOff, with its `head()`, when the server answers otherwise than by
    // accepting. No handler runs then.
    std::shared_ptr<WebSocket> connect(const Call& call, WebSocket::Options options);

  private:
    class Impl;
    const std::unique_ptr<Impl> impl_;
};

}  // namespace tavro::net
