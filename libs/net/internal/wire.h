#pragma once

#include <boost/beast/core/flat_buffer.hpp>
#include <string_view>

#include "net/internal/loop.h"

namespace tavro::net {

// How long a peer may take: silent for `idle` at most and, on the whole, never slower than 500 bytes a second. Without
// the second rule one byte now and then would hold a connection for ever.
class Pace {
  public:
    explicit Pace(std::chrono::milliseconds idle) : idle_(idle), end_(Clock::now() + idle) {}
    void moved(std::size_t bytes) { end_ += bytes * std::chrono::milliseconds(2); }
    Deadline deadline() const { return std::min(Clock::now() + idle_, end_); }

  private:
    std::chrono::milliseconds idle_;
    Deadline end_;
};

// The socket of one HTTP connection and the bytes that have arrived on it. Every wait for the peer has a deadline, at
// which the socket is closed. The loop's stop shortens them all. Lives on the socket's strand.
class Wire {
  public:
    enum class Arrival { bytes, end, nothing };  // `end`: the peer sends no more; `nothing`: it is gone or too slow

    Wire(Socket socket, Loop& loop);

    std::string_view unread() const { return {static_cast<const char*>(buffer_.data().data()), buffer_.size()}; }
    void consume(std::size_t bytes) { buffer_.consume(bytes); }

    // Adds to the unread bytes.
    asio::awaitable<Arrival> read(Deadline deadline);
    // The wait between two requests, which a stop ends at once.
    asio::awaitable<Arrival> read_when_idle(Deadline deadline);

    // Raises the flag when the peer ends the connection, until `stop_watching`. Nothing else may use the wire
    // meanwhile.
    void watch_end(std::shared_ptr<CancelFlag> flag);
    void stop_watching();

    // During a stop, gives the peer a new time of grace to take the answer.
    void begin_answer();
    // False when the peer is gone or too slow.
    asio::awaitable<bool> write(std::string_view first, std::string_view second, Pace& pace);
    // For a connection that ends while the peer may still be sending.
    asio::awaitable<void> linger();

    // Hands the socket over; nothing else may be called afterwards.
    Socket release() { return std::move(socket_); }

  private:
    void wait_until(Deadline deadline);
    void on_stop();
    void close();

    Socket socket_;
    Loop& loop_;
    boost::beast::flat_buffer buffer_;
    std::size_t read_size_;
    bool idle_ = false;
    Deadline deadline_ = kNever;  // kNever while nothing waits for the peer
    Deadline grace_end_ = kNever;
    Alarm alarm_;
};

}  // namespace tavro::net
