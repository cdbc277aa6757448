#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <string_view>

#include "net/client_error.h"
#include "net/http.h"
#include "net/public_address.h"

namespace tavro::net {

inline constexpr auto kNoTimeout = std::chrono::milliseconds::max();

enum class OverCap { Refuse, Cut };

struct ClientRequest {
    std::string method = "GET";
    // An http or https address without user or password. It is read as Url reads it, and its target is sent unchanged.
    std::string url;
    // Sent in this order. The client adds only Host and Content-Length.
    Headers headers;
    std::string body;

    // For the whole request, the reading of the answer included. Of each time-out, 0 means at once.
    std::chrono::milliseconds timeout{30'000};
    // For the look-up, the connection and TLS.
    std::chrono::milliseconds connect_timeout = kNoTimeout;
    // Once connected: the longest time in which nothing is sent or received.
    std::chrono::milliseconds silence_timeout = kNoTimeout;
    // Ends the request at once, also while the peer is silent.
    std::stop_token cancel;

    // The cap on the body, counted after decompression. Nothing is read beyond it.
    std::size_t max_bytes = 16 * 1024 * 1024;
    OverCap over_cap = OverCap::Refuse;

    // These two run on the caller's thread. False ends the request, as a success; what they throw leaves send() as it
    // is. The peer has a moment to end its answer by itself, which keeps the connection for the next request.
    //
    // Sees status and headers before any of the body is read.
    std::function<bool(const Response& head)> on_head;
    // Takes the body in pieces, in place of the answer's `body`. `max_bytes` does not apply.
    std::function<bool(std::string_view piece)> on_body;

    // The request may arrive twice, as a GET or HEAD may: it changes nothing, or the same once more.
    bool repeats_safely = false;

    // Applies the rule of public_address.h to the address that is connected to. Where a proxy connects, the address is
    // judged by check_public_host, once for each connection.
    bool public_only = false;
};

struct ClientResponse : Response {
    // The body was not read to its end: the cap cut it, or `on_head` or `on_body` ended the request.
    bool cut = false;
};

// False when SSL_CERT_FILE names a file that holds no certificate, or cannot be read: then no server is trusted.
bool has_certificate_roots();

// The one way to send requests to other servers. Redirects are answers like any other, never followed; certificates are
// checked; a compressed body is decompressed. Safe to share between threads; connections are kept and shared. When one
// of them closes without an answer, a request that repeats safely is sent again. Any other may have changed something
// by then, so it never arrives twice: it fails as Unreachable.
class HttpClient {
  public:
    explicit HttpClient(LocalAddresses local = LocalAddresses::refused);
    ~HttpClient();
    HttpClient(const HttpClient&) = delete;
    HttpClient& operator=(const HttpClient&) = delete;

    // Blocks. An answer of any status is a success; everything else is a ClientError.
    ClientResponse send(const ClientRequest& request);

    // Whether a `public_only` request may lead to a local address all the same.
    LocalAddresses local_addresses() const { return local_; }

  private:
    class Pool;
    const LocalAddresses local_;
    std::unique_ptr<Pool> pool_;
};

}  // namespace tavro::net
