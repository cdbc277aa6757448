#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "net/http.h"

namespace tavro::net {

struct ClientRequest {
    std::string method = "GET";
    std::string url;
    Headers headers;
    std::string body;
    std::chrono::milliseconds timeout{30'000};
    std::size_t max_bytes = 16 * 1024 * 1024;
};

// Sends requests to other servers. Redirects are answers like any other, never followed; server certificates are
// checked. Safe to share between threads; connections are reused.
class HttpClient {
  public:
    HttpClient();
    ~HttpClient();
    HttpClient(const HttpClient&) = delete;
    HttpClient& operator=(const HttpClient&) = delete;

    // Blocks. Any answer is a success; no answer, or one over max_bytes, is an Error with the reason.
    Response send(const ClientRequest& request);

  private:
    struct Impl;
    std::unique_ptr<Impl> impl_;
};

}  // namespace tavro::net
