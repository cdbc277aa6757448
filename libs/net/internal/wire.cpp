/*
 * Carries the bytes of one connection in coroutines and lets a single alarm bound the waits for
 * the peer. Reading, writing and lingering set the alarm through wait_until before they suspend;
 * when it fires it closes the socket, so a missed deadline reaches the waiting coroutine as a
 * failed operation. A stop of the loop closes an idle connection at once, and otherwise sets
 * grace_end_, which caps later deadlines.
 */
#include "net/internal/wire.h"

#include <sys/socket.h>

#include <array>
#include <cerrno>

namespace tavro::net {

namespace {

constexpr std::size_t kFirstRead = 2 * 1024;
// Each read that fills its space makes the next one four times as large: 2, 8, 32 and then 64 KiB,
// where the cap replaces 128.
constexpr std::size_t kLargestRead = 64 * 1024;
constexpr auto kLingerTime = std::chrono::seconds(5);

}  // namespace

Wire::Wire(Socket socket, Loop& loop)
    : socket_(std::move(socket)),
      loop_(loop),
      read_size_(kFirstRead),
      alarm_(
          socket_.get_executor(), [this] { close(); }, loop.stop_token(), [this] { on_stop(); }) {}

asio::awaitable<Wire::Arrival> Wire::read(Deadline deadline) {
    wait_until(deadline);
    const auto [error, count] = co_await socket_.async_read_some(buffer_.prepare(read_size_), kAsTuple);
    wait_until(kNever);
    buffer_.commit(count);
    // The buffer grows with what the peer has really sent, so that many waiting connections take little memory.
    if (count == read_size_) read_size_ = std::min(4 * read_size_, kLargestRead);
    if (!error) co_return Arrival::bytes;
    co_return error == asio::error::eof ? Arrival::end : Arrival::nothing;
}

asio::awaitable<Wire::Arrival> Wire::read_when_idle(Deadline deadline) {
    if (loop_.stopping()) co_return Arrival::nothing;
    if (buffer_.capacity() > 2 * kFirstRead) buffer_.shrink_to_fit();
    read_size_ = kFirstRead;
    idle_ = true;
    const auto arrival = co_await read(deadline);
    idle_ = false;
    co_return arrival;
}

void Wire::watch_end(std::shared_ptr<CancelFlag> flag) {
    socket_.async_wait(Socket::wait_read, [socket = socket_.native_handle(), flag = std::move(flag)](ErrorCode error) {
        // Cancelling the wait ends it with an error, which says nothing about the peer and must
        // not raise the flag.
        if (error) return;
        char next;
        // What arrives while the peer waits for its answer is the next request, and stays where it is.
        const auto size = ::recv(socket, &next, 1, MSG_PEEK | MSG_DONTWAIT);
        if (size == 0 || (size < 0 && errno == ECONNRESET)) flag->raise();
    });
}

void Wire::stop_watching() {
    ErrorCode ignored;
    socket_.cancel(ignored);
}

void Wire::begin_answer() {
    if (loop_.stopping()) grace_end_ = Clock::now() + loop_.stop_grace();
}

asio::awaitable<bool> Wire::write(std::string_view first, std::string_view second, Pace& pace) {
    std::array<asio::const_buffer, 2> rest = {asio::buffer(first), asio::buffer(second)};
    while (asio::buffer_size(rest) > 0) {
        wait_until(pace.deadline());
        const auto [error, count] = co_await socket_.async_write_some(rest, kAsTuple);
        wait_until(kNever);
        if (error) co_return false;
        // The second buffer moves first, because its share depends on the old size of the first.
        // With sizes 10 and 20 and a count of 15, it moves by 5; the first then moves by 15, which
        // Asio limits to its 10 bytes.
        rest[1] += count - std::min(count, rest[0].size());
        rest[0] += count;
        pace.moved(count);
    }
    co_return true;
}

asio::awaitable<void> Wire::linger() {
    buffer_.clear();
    buffer_.shrink_to_fit();
    wait_until(Clock::now() + kLingerTime);
    co_await drain(socket_);
}

void Wire::wait_until(Deadline deadline) {
    deadline_ = deadline;
    if (deadline == kNever) return alarm_.set(kNever);
    // A peer that keeps up never makes a wait long enough for the alarm.
    if (grace_end_ != kNever && Clock::now() >= grace_end_) close();
    alarm_.set(std::min(deadline, grace_end_));
}

void Wire::on_stop() {
    if (idle_) return close();
    grace_end_ = Clock::now() + loop_.stop_grace();
    // Applies the grace time to a wait already under way. If there is none, deadline_ is kNever
    // and the alarm stays off until the next wait.
    wait_until(deadline_);
}

void Wire::close() {
    ErrorCode ignored;
    socket_.close(ignored);
}

}  // namespace tavro::net
