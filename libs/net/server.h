#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>

#include "base/blocking_pool.h"
#include "net/http.h"

namespace tavro::net {

// What to do with one request, decided from its head alone, before any of its body is read.
struct Plan {
    // 0: the answer needs no body. The handler gets none, and one that was sent is passed over, not refused.
    std::size_t body_limit = 2 * 1024 * 1024;
    // True for the few handlers that never wait: they run on the event loop. All others run on the blocking pool.
    bool in_place = false;
    std::function<Response(const Request&)> handle;
};

// An HTTP/1.1 server. Its event-loop threads carry the sockets only. A body over the plan's limit is answered 413, a
// head over 64 KB 431, a malformed message 400, each with the end of the connection; a handler's exception is answered
// 500 and a pool that takes no more work 503, both with an empty body. HEAD reaches the planner as sent; the answer's
// body is then counted but not sent. "Expect: 100-continue" and chunked bodies work. Content-Length and Connection are
// the server's own: a handler's are left out.
//
// Dropped without an answer: a peer that is silent for `idle_timeout`, takes longer than that for one head, or sends a
// body or reads an answer slower than 500 bytes a second.
class Server {
  public:
    struct Options {
        std::string address = "127.0.0.1";  // a host name or an address
        std::string port = "0";             // "0": one that is free
        int threads = 2;
        std::chrono::milliseconds idle_timeout{30'000};
    };
    // Runs on the event loop, so it must not wait for anything.
    using Planner = std::function<Plan(const Request& head)>;

    // Listens from here on. Fails with the system's reason when no resolved address can be bound.
    Server(Options options, BlockingPool& pool, Planner planner);
    ~Server();

    int port() const;
    // How many connections were taken so far.
    std::uint64_t accepted() const;

    // Takes no new connection, closes the idle ones, and returns when every request under way has been answered. One
    // still being received has `idle_timeout` to arrive. Not to be called by a handler; a second call does nothing.
    void stop();

  private:
    class Impl;
    std::unique_ptr<Impl> impl_;
};

}  // namespace tavro::net
