#include "net/client.h"
#include "bench.h"

namespace tavro::bench {

// /health is answered on the server's event loop, so nearly all that is measured is the client.
void measure_client() {
    const Server server;
    net::HttpClient client;
    const auto row = [&](std::string_view what, const net::ClientRequest& request) {
        print_row(what, repeat(1s, [&] { client.send(request); }));
    };
    row("request on a kept connection", {.url = server.url("/health")});
    row("request on a fresh connection", {.url = server.url("/health"), .fresh_connection = true});
}

}  // namespace tavro::bench
