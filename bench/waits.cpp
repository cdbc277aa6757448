// How soon one who waits is woken: by a WebSocket's answer, by a job's end, by the server's stop.

#include <signal.h>

#include <algorithm>
#include <thread>

#include "bench.h"
#include "jobs/jobs.h"
#include "support/peer.h"
#include "support/raw_socket.h"

namespace tavro::bench {

namespace {

using Clock = std::chrono::steady_clock;

Timing websocket_round_trips() {
    test::Peer peer(test::Reply::websocket([](auto& socket, const auto& text) { return socket.send(text); }));
    test::SocketCaller caller;
    const auto conversation = caller.call(peer.url());
    const std::string text(200, 'x');
    return repeat(2s, [&] {
        conversation->send(text);
        conversation->receive();
    });
}

Timing wakings_after_a_job() {
    BlockingPool pool;
    JobRegistry jobs(pool, {});
    return collect(500, [&] {
        Clock::time_point ended;
        const auto body = [&](const std::stop_token&) {
            // The waiter must be asleep when the job ends.
            std::this_thread::sleep_for(2ms);
            ended = Clock::now();
            return Json::object();
        };
        jobs.spawn({"default", "person"}, "bench", body)->wait(60s);
        return Clock::now() - ended;
    });
}

Clock::duration stop_with_unfinished_request() {
    Server server;
    test::RawSocket caller(server.port());
    caller.send("POST /mcp HTTP/1.1\r\nContent-Length: 9\r\nExpect: 100-continue\r\n\r\n");
    caller.receive_head();
    const auto begin = Clock::now();
    server.signal(SIGTERM);
    if (server.wait() != 0) throw Error("the server did not stop well: " + server.output());
    return Clock::now() - begin;
}

}  // namespace

void measure_waits() {
    print_row("WebSocket round trip", websocket_round_trips());
    print_row("a waiter wakes after its job's end", wakings_after_a_job());
    print_row("SIGTERM to exit, with a request half sent", collect(3, stop_with_unfinished_request));
}

}  // namespace tavro::bench
