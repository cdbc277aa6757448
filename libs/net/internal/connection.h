#pragma once

#include "net/internal/loop.h"
#include "net/server.h"

namespace tavro::net {

// What all connections of a server share.
struct Service {
    const Server::Options options;
    const Server::Planner planner;
    Loop& loop;
    // For the bytes by which heads exceed the usual size. Anybody can send a head, and it is held as long as its body.
    MemoryShares large_heads{16 * 1024 * 1024};
};

// Answers one request after the other until the connection ends. Runs on the socket's strand.
asio::awaitable<void> serve_connection(Socket socket, Service& service);

}  // namespace tavro::net
