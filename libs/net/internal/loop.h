#pragma once

#include <spdlog/spdlog.h>

#include <atomic>
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/strand.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "base/blocking_pool.h"
#include "base/cancel.h"
#include "base/thread.h"

// The event loop under the server and the WebSockets. Only the sources of `net` include the headers of this folder.
//
// GCC 12 miscompiles a co_await behind && or || and in a loop's condition, and destroys some temporaries of its operand
// twice. So each wait is a statement of its own, and lambdas and aggregates are named before they are passed.
namespace tavro::net {

namespace asio = boost::asio;
using tcp = asio::ip::tcp;
using Clock = std::chrono::steady_clock;
using ErrorCode = boost::system::error_code;
using Strand = asio::strand<asio::io_context::executor_type>;
using Socket = asio::basic_stream_socket<tcp, Strand>;

inline const PoolShares kNoShares;

// Awaited operations give their error code instead of throwing it.
inline constexpr auto kAsTuple = asio::as_tuple(asio::use_awaitable);
inline constexpr Deadline kNever = Deadline::max();

// Calls a function of the library's user. Its exceptions end here, in the log, and the result is then absent.
template <class Work>
auto guarded(const Work& work) -> std::optional<decltype(work())> {
    try {
        return work();
    } catch (const std::exception& error) {
        spdlog::error("a request failed: {}", error.what());
    } catch (...) {
        spdlog::error("a request failed");
    }
    return std::nullopt;
}

// Threads that carry sockets, and the pool for whatever may wait. Each connection is a coroutine on its own strand, and
// each strand stays on one thread: to wake another one takes longer than most steps of a coroutine.
class Loop {
  public:
    // One for each thread.
    using Contexts = std::deque<asio::io_context>;

    // The loop also begins to stop when the flag that it follows is raised.
    Loop(BlockingPool& pool, int threads, std::chrono::milliseconds stop_grace, std::stop_token follows = {});
    ~Loop() { stop(); }

    void start();
    // Raises the flag and returns when every coroutine has ended.
    void stop();

    bool stopping() const { return stopping_.raised(); }
    std::stop_token stop_token() const { return stopping_.token(); }
    // How long a peer may still take once the loop stops.
    std::chrono::milliseconds stop_grace() const { return stop_grace_; }

    // The threads take turns. Only the first strand may ask for others once the loop stops.
    Strand new_strand() { return asio::make_strand((*contexts_)[strands_++ % contexts_->size()]); }
    // A socket, a strand or a timer that may outlive the loop keeps these alive.
    const std::shared_ptr<Contexts>& contexts() const { return contexts_; }

    // An exception that leaves the coroutine is logged.
    static void spawn(const Strand& strand, asio::awaitable<void> coroutine);

    // The coroutine sleeps while the work runs on the pool. False when the pool has stopped, so that it never ran. The
    // work must not throw. Both arguments must outlive the call.
    asio::awaitable<bool> on_pool(const std::function<void()>& work, const PoolShares& shares = kNoShares);

  private:
    BlockingPool& pool_;
    const std::chrono::milliseconds stop_grace_;
    CancelFlag stopping_;
    const std::shared_ptr<Contexts> contexts_ = std::make_shared<Contexts>();
    std::atomic<std::size_t> strands_ = 0;
    std::vector<asio::executor_work_guard<asio::io_context::executor_type>> keep_running_;
    std::vector<Thread> threads_;
    std::once_flag stopped_;
};

// What goes on with a connection in place of an answer, until its end. `first_bytes` came after the request.
struct Upgrade {
    std::function<asio::awaitable<void>(Socket socket, std::string_view first_bytes, Loop& loop)> carry;
};

// Calls back on a strand when a deadline has passed and when a flag is raised. Putting the deadline off costs no system
// call, so it can be done at every read. Made, used and destroyed on that strand; nothing is called after its end.
class Alarm {
  public:
    Alarm(const Strand& strand, std::function<void()> on_deadline, const std::stop_token& flag,
          std::function<void()> on_flag);
    ~Alarm();

    void set(Deadline deadline);

  private:
    struct State;
    const std::shared_ptr<State> state_;
    const std::stop_callback<std::function<void()>> flag_watcher_;
};

// Ends the sending and throws away what the peer still sends, until it closes or the socket is closed here. Closing
// with unread bytes would reset the connection, and the last bytes that were sent could be lost with it.
asio::awaitable<void> drain(Socket& socket);

}  // namespace tavro::net
