#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/blocking_pool.h"
#include "base/cancel.h"
#include "base/error.h"
#include "base/json.h"
#include "net/client.h"
#include "remote_mcp/rpc_answer.h"

// The client of a remote MCP server, over the Streamable HTTP transport. It retries nothing but what is lost with a
// kept connection and may arrive twice. While a call is under way, the server learns that this client is there
// (`ping`) and that it offers nothing else.
namespace tavro {

// The server answered 401 or 403.
class McpRefusal : public Error {
  public:
    // `reason` is the server's own, masked; `advice` is for whoever mends it.
    McpRefusal(const net::Response& answer, std::string_view reason, std::string_view advice,
               std::optional<std::string> missing_scopes = {});
    const int status;
    const std::string challenge;  // how one signs in, by the answer's header `www-authenticate`; empty without one
    // Given when the credentials are good but lack a right. The text names the scopes that the server asks for, and is
    // empty when it names none.
    const std::optional<std::string> missing_scopes;
};

// The server answered with another status than 2xx, which tells nothing of the credentials or the session.
class McpHttpFailure : public Error {
  public:
    McpHttpFailure(const std::string& text, const net::Response& answer)
        : Error(text), status(answer.status), headers(answer.headers) {}
    const int status;
    const net::Headers headers;
};

// The server has forgotten the session, as after its restart. A new one can be opened.
class McpSessionForgotten : public Error {
  public:
    using Error::Error;
};

// The server answered with an error of the protocol, as some do where a page or a record does not exist.
class McpErrorAnswer : public Error {
  public:
    using Error::Error;
};

// The server has no such method, as one without tools has no list of them.
class McpMethodNotFound : public McpErrorAnswer {
  public:
    using McpErrorAnswer::McpErrorAnswer;
};

// The server could not be reached, or was silent until the time limit.
class McpNoAnswer : public Error {
  public:
    using Error::Error;
};

// What the first request of a session, and of a probe, says of this client.
Json mcp_initialize_params();
Json mcp_rpc_request(std::uint64_t id, std::string_view method, Json params);
inline constexpr const char* kMcpAccept = "application/json, text/event-stream";

// Tells servers that their sessions have ended, on threads of its own. Nobody waits for that: its own end cuts the
// requests that are under way.
class McpSessionCloser {
  public:
    explicit McpSessionCloser(net::HttpClient& http) : http_(http) {}
    ~McpSessionCloser() { cut_.raise(); }

    void close_mcp_session(std::string url, net::Headers headers);

  private:
    static constexpr std::size_t kMostAtOnce = 32;

    net::HttpClient& http_;
    CancelFlag cut_;
    BlockingPool threads_{kMostAtOnce};
};

// One session with one server, for one thread at a time.
class McpClientSession {
  public:
    struct Options {
        std::string url;
        net::Headers credentials = {};  // sent with every request
        std::string advice = {};        // what to do when the server refuses them
        // Hides the secrets in what an error quotes of the server.
        std::function<std::string(std::string_view)> mask;
        std::stop_token cancel;
        // For one answer. The size also bounds the whole list of tools.
        std::chrono::milliseconds timeout{30'000};
        std::size_t max_bytes = 4'000'000;
        // Called before each request, and with the head of its answer, which is null when none came.
        std::function<void()> await_turn = [] {};
        std::function<void(const net::Response*)> answered = [](const net::Response*) {};
    };

    McpClientSession(net::HttpClient& http, McpSessionCloser& closer, Options options)
        : http_(http), closer_(closer), options_(std::move(options)) {}
    // Hands the session to the closer, also one whose opening failed halfway.
    ~McpClientSession();
    McpClientSession(const McpClientSession&) = delete;
    McpClientSession& operator=(const McpClientSession&) = delete;

    // Sends these credentials from now on.
    void sign_in_with(net::Headers credentials) { options_.credentials = std::move(credentials); }

    // Comes before the other two, once.
    void open();
    // The descriptions of the first 20 pages, as the server sent them. Empty for a server that knows no tools.
    Json list_tools();
    // Whether the last list ended before the server's did.
    bool has_more_tools() const { return has_more_tools_; }
    // The result as the server sent it. A call that `repeats_safely` may reach the server twice.
    Json call_tool(std::string_view name, Json arguments, bool repeats_safely);

  private:
    Json mcp_rpc_call(std::string_view method, Json params, bool repeats_safely = true);
    // Gives a successful answer's body to the reader, where there is one.
    void mcp_rpc_post(const Json& message, RpcAnswerReader* reader = nullptr, bool repeats_safely = true);
    net::ClientRequest post(const Json& message, std::chrono::milliseconds timeout, bool repeats_safely) const;
    net::Response send(const net::ClientRequest& request) const;
    net::Headers request_headers() const;
    bool take_head(const net::Response& head);
    void answer_server(const Json& request, Deadline deadline) const;
    void check_status(const net::Response& answer, bool in_session);

    net::HttpClient& http_;
    McpSessionCloser& closer_;
    Options options_;
    std::optional<std::string> protocol_version_;  // absent while the server agrees to ours
    std::optional<std::string> session_id_;
    std::uint64_t counter_ = 0;
    std::uint64_t bytes_answered_ = 0;
    bool has_more_tools_ = false;
};

}  // namespace tavro
