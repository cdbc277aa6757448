#pragma once

#include <array>

#include "net/internal/loop.h"
#include "net/websocket.h"

namespace tavro::net {

// The bytes under a WebSocket: those of a socket or, in a subclass, those of TLS on it. Behind this interface the
// protocol is compiled once for both. Completions are called on the socket's strand.
class Transport {
  public:
    using Completion = std::function<void(ErrorCode, std::size_t)>;
    using Buffers = std::array<asio::const_buffer, 4>;

    explicit Transport(Socket socket) : socket_(std::move(socket)) {}
    virtual ~Transport() = default;

    // What must happen between the connection and the first byte of the handshake.
    virtual void begin(std::function<void(ErrorCode)> done);
    virtual void read_some(asio::mutable_buffer into, Completion done);
    // Writes all of the bytes.
    virtual void write(const Buffers& from, Completion done);

    Socket& socket() { return socket_; }
    // Every operation under way fails.
    void close();

  private:
    Socket socket_;
};

// A std::function takes only what can be copied, and the handlers of Asio can only be moved.
template <class Handler>
auto copyable(Handler&& handler) {
    return [shared = std::make_shared<std::decay_t<Handler>>(std::forward<Handler>(handler))](auto... results) {
        std::invoke(std::move(*shared), results...);
    };
}

// The accepting side: answers the handshake and carries the socket until its end. `first_bytes` came after the request,
// whose Sec-WebSocket-Key is `key`.
asio::awaitable<void> serve_websocket(Socket socket, std::string_view first_bytes, std::string key,
                                      WebSocket::Options options, Loop& loop);

struct Handshake {
    std::string host, target;
    Headers headers;
    // Is told once how the handshake ended: with the socket, or with the reason and the server's answer if one came.
    std::function<void(std::shared_ptr<WebSocket>, ErrorCode, std::optional<Response>)> on_outcome;
};

// The calling side: makes the handshake and carries the socket until its end. The handshake has no time limit of its
// own: the caller closes the transport.
asio::awaitable<void> call_websocket(std::shared_ptr<Transport> transport, const Handshake& handshake,
                                     WebSocket::Options options, Loop& loop);

}  // namespace tavro::net
