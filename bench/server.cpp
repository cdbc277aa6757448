// The server by itself: its start, its memory, and the cheapest requests.

#include "bench.h"

namespace tavro::bench {

void measure_server() {
    const test::TempFolder data;
    const auto start = [&] { const Server server({{"TAVRO_DATA_DIR", data.path()}}); };
    start();  // The first start also creates the workspace.
    print_row("start to healthy", repeat(2s, start));

    Server server;
    print_memory("memory when idle", server.pid(), "VmRSS");
    print_row("/health, 64 connections", load(server.port(), http_request("GET", "/health", ""), 64, 2s));
    print_row("/console", load(server.port(), http_request("GET", "/console", ""), 1, 2s));
}

}  // namespace tavro::bench
