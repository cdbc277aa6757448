#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/blocking_pool.h"
#include "base/memory_shares.h"
#include "net/http.h"

namespace tavro::net {

// What to do with one request, decided from its head alone, before any of its body is read. All functions of a plan
// are given the Request object that the planner was given, and it lives until the plan goes.
struct Plan {
    // 0: the answer needs no body. The handler gets none, and one that was sent is passed over, not refused.
    std::size_t body_limit = 2 * 1024 * 1024;
    // True for the few handlers that never wait: they run on the event loop. All others run on the blocking pool.
    bool in_place = false;
    // Of the pool, for all that the request needs there.
    PoolShares shares = {};
    std::function<Response(const Request&)> handle;

    // For a decision that may wait, as one that needs the database does. Runs on the pool before the body is read. When
    // it gives a response, that is the answer, and the body is never read.
    std::function<std::optional<Response>(const Request& head)> refuse;

    // When set, no more than some hundred kilobytes of the body are held in memory. This gets what came before, piece
    // by piece and on the pool, and `Request::body` is the rest. When it throws, no more of the body is received.
    std::function<void(std::string_view piece)> keep;
    // When set, the body counts towards these from its first byte until it is answered.
    MemoryShares* memory = nullptr;
    // Answers in place of `handle` when these are used up, or `keep` has failed. Without it: 503.
    std::function<Response(const Request& head, const std::string& reason)> body_not_kept;
};

// The answer of a request that counts towards other shares than its plan says, which only its handler can tell.
struct Later {
    PoolShares shares;
    // Runs on the pool, once, and gives no later one.
    std::function<Response()> answer;
};

// The port that a person wrote. Refuses what is none; 0 is one that is free.
int port_number(const std::string& text);

// An HTTP/1.1 server. Its event-loop threads carry the sockets only. A body over the plan's limit is answered 413, a
// head over its limit or with more than 128 headers 431, a malformed message 400, each with the end of the connection;
// a handler's exception is answered 500 and a pool that takes no more work 503, both with an empty body. HEAD reaches
// the planner as sent; the answer's body is then counted but not sent. "Expect: 100-continue" and chunked bodies work.
// After an answer to HTTP/1.0 the connection ends. Content-Length and Connection are the server's own: a handler's are
// left out. For WebSockets see `accept_websocket`.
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
        std::size_t head_limit = 64 * 1024;
        // WebSockets count too. Further callers wait until a connection ends.
        std::size_t most_connections = std::numeric_limits<std::size_t>::max();
        // See `stop`.
        std::chrono::milliseconds stop_grace{400};
    };
    // Runs on the event loop, so it must not wait for anything.
    using Planner = std::function<Plan(const Request& head)>;

    // Listens from here on. Fails with the system's reason when no resolved address can be bound.
    Server(Options options, BlockingPool& pool, Planner planner);
    ~Server();

    int port() const;
    // How many connections were taken so far.
    std::uint64_t accepted() const;

    // Takes no new connection, closes the idle ones and all WebSockets, and returns when every request under way has
    // been answered. A handler has all the time that it needs, but no peer can hold the stop up: it has `stop_grace`
    // to send the rest of its request, and as long to take its answer. Not to be called by a handler; a second call
    // does nothing.
    void stop();

  private:
    class Impl;
    std::unique_ptr<Impl> impl_;
};

}  // namespace tavro::net
