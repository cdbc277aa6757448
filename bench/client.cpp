#include "net/client.h"
#include "bench.h"

namespace tavro::bench {

// /health is answered on the server's event loop, so nearly all that is measured is the client.
void measure_client() {
    const Server server;
    const net::ClientRequest request{.url = server.url("/health")};
    net::HttpClient client;
    print_row("request on a kept connection", repeat(1s, [&] { client.send(request); }));
    print_row("request on a fresh connection", repeat(1s, [&] { net::HttpClient().send(request); }));
}

}  // namespace tavro::bench
