#pragma once

#include <boost/beast/core/buffers_range.hpp>
#include <boost/beast/core/role.hpp>

#include "net/internal/websocket_session.h"

namespace tavro::net {

// A Transport in the shape that Beast's WebSocket asks of the layer beneath it.
class FrameStream {
  public:
    using executor_type = Strand;

    // `on_bytes` is called whenever some have arrived.
    FrameStream(std::shared_ptr<Transport> transport, std::function<void()> on_bytes)
        : transport_(std::move(transport)), on_bytes_(std::move(on_bytes)) {}

    Strand get_executor() { return transport_->socket().get_executor(); }

    // Beast fails a handshake when more than 1.5 KB of frames came along with its head. So bytes that have already
    // arrived are handed over here, to be read before the transport's, and reads are small until the handshake is over.
    void read_first(std::string_view bytes) { arrived_ = bytes; }
    void end_handshake() { in_handshake_ = false; }

    template <class Buffers, class Handler>
    void async_read_some(const Buffers& buffers, Handler&& handler) {
        asio::mutable_buffer first;
        for (const asio::mutable_buffer buffer : boost::beast::buffers_range_ref(buffers))
            if (first.size() == 0) first = buffer;
        read(in_handshake_ ? asio::buffer(first, kHandshakeRead) : first, copyable(std::forward<Handler>(handler)));
    }

    template <class Buffers, class Handler>
    void async_write_some(const Buffers& buffers, Handler&& handler) {
        Transport::Buffers first;
        std::size_t count = 0;
        for (const asio::const_buffer buffer : boost::beast::buffers_range_ref(buffers))
            if (buffer.size() > 0 && count < first.size()) first[count++] = buffer;
        in_turn([this, first, done = copyable(std::forward<Handler>(handler))] { write(first, done); });
    }

    // Sends this frame after the one that is being written; whatever Beast writes later is discarded. It stands in for
    // Beast's own close, which can lock up with a pending read when both sides close at the same moment.
    // Not to be called while a message is being written. `done` keeps this stream alive.
    void write_close_frame(std::string frame, Transport::Completion done) {
        close_frame_ = std::move(frame);
        in_turn([this, done = std::move(done)] {
            write({asio::buffer(close_frame_)}, done);
            closed_ = true;
        });
    }

    // Beast calls these two to end the connection, and would first wait for the peer without a time limit. The session
    // ends the connection itself, after it has reported the end.
    template <class Handler>
    friend void async_teardown(boost::beast::role_type, FrameStream& stream, Handler&& handler) {
        asio::post(stream.get_executor(),
                   [handler = std::forward<Handler>(handler)]() mutable { std::move(handler)(ErrorCode()); });
    }
    friend void beast_close_socket(FrameStream&) {}

  private:
    static constexpr std::size_t kHandshakeRead = 1024;

    void read(asio::mutable_buffer into, Transport::Completion done) {
        if (!arrived_.empty()) {
            const auto count = asio::buffer_copy(into, asio::buffer(arrived_));
            arrived_.erase(0, count);
            return asio::post(get_executor(), std::bind_front(std::move(done), ErrorCode(), count));
        }
        transport_->read_some(into, [this, done = std::move(done)](ErrorCode error, std::size_t count) {
            if (count > 0) on_bytes_();
            done(error, count);
        });
    }

    // Beast starts one write at a time, so at most one waits: its own or the close frame.
    void in_turn(std::function<void()> start) {
        if (!writing_) return start();
        waiting_ = std::move(start);
    }

    void write(const Transport::Buffers& buffers, const Transport::Completion& done) {
        if (closed_) return asio::post(get_executor(), std::bind_front(done, ErrorCode(), asio::buffer_size(buffers)));
        writing_ = true;
        transport_->write(buffers, [this, done](ErrorCode error, std::size_t count) {
            writing_ = false;
            if (waiting_) std::exchange(waiting_, nullptr)();
            done(error, count);
        });
    }

    const std::shared_ptr<Transport> transport_;
    const std::function<void()> on_bytes_;
    std::string arrived_;
    bool in_handshake_ = true;
    bool writing_ = false;
    std::function<void()> waiting_;
    std::string close_frame_;
    bool closed_ = false;
};

}  // namespace tavro::net
