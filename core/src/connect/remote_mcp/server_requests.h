#pragma once

#include <condition_variable>
#include <mutex>
#include <stop_token>
#include <string>

#include "base/cancel.h"
#include "base/json.h"
#include "base/thread.h"
#include "net/client.h"

// What a remote MCP server asks of this client, while a tool works and waits for the answer.
namespace tavro {

// Answers that this client is there (`ping`) and that it offers nothing else. Never fails: without an answer, the
// server's tool ends by its own time limit.
class ServerRequests {
  public:
    // The headers are those of the session's requests. Behind the deadline nothing is answered.
    ServerRequests(net::HttpClient& http, std::string url, net::Headers headers, std::stop_token cancel,
                   Deadline deadline = Deadline::max())
        : http_(http),
          url_(std::move(url)),
          headers_(std::move(headers)),
          cancel_(std::move(cancel)),
          deadline_(deadline) {}

    void answer(const Json& request) const;

  private:
    net::HttpClient& http_;
    const std::string url_;
    const net::Headers headers_;
    const std::stop_token cancel_;
    const Deadline deadline_;
};

// Takes the requests that come outside the answer to a call, for as long as it lives. Many servers send all of theirs
// this way, and lose them while nobody listens.
class ServerListener {
  public:
    // Returns once the server has opened its stream, or offers none.
    ServerListener(net::HttpClient& http, const std::string& url, const net::Headers& headers, std::stop_token cancel);
    ~ServerListener() { cut_.raise(); }

  private:
    void listen(net::HttpClient& http, const std::string& url, net::Headers headers);
    void mark_settled();

    CancelFlag cut_;
    const ServerRequests requests_;
    std::mutex mutex_;
    std::condition_variable changed_;
    bool settled_ = false;
    Thread thread_;
};

}  // namespace tavro
