#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "base/json.h"
#include "net/http.h"
#include "support/conversation.h"

// Another server on loopback, which a test scripts:
//
//   Peer provider;
//   provider.on("/token", Reply::json({{"access_token", "t"}}));
//   provider.queue("/items", {Reply::status(429).header("retry-after", "1"), Reply::drop(), Reply::text("[]")});
//   run_against(provider.url());
//   EXPECT_EQ(provider.requests("/items").size(), 3);
namespace tavro::test {

// Holds replies back until the test releases it. Copies are the same gate.
class Gate {
  public:
    // For good: replies that come later pass at once.
    void release() { released_.request_stop(); }
    std::stop_token released() const { return released_.get_token(); }

  private:
    std::stop_source released_;
};

// What the peer does with one request. A reply is a value and can be given any number of times.
class Reply {
  public:
    using Duration = std::chrono::milliseconds;

    Reply(net::Response response) : response_(std::move(response)) {}
    static Reply status(int status);
    static Reply text(std::string body, int status = 200);  // without a content type
    static Reply json(const Json& value, int status = 200);
    // Closes the connection after the request was read, without a byte of an answer.
    static Reply drop() { return raw(""); }
    // Sends exactly these bytes and closes the connection: half a head, a wrong length, no HTTP at all.
    static Reply raw(std::string bytes);
    // Never answers.
    static Reply silence() { return drop().held_by(Gate()); }
    // A chunked body of these pieces, with a pause between them.
    static Reply stream(std::vector<std::string> pieces, Duration pause = {});
    // A chunked body that repeats the piece until the caller leaves.
    static Reply endless(std::string piece, Duration pause = {});
    // Accepts a WebSocket, whose end the test gets from `Peer::wait_for_socket`.
    static Reply websocket(Conversation::Responder responder = {});
    // Accepts a WebSocket, sends exactly these bytes (see `frame`) and closes the connection without reading.
    static Reply frames(std::string bytes);

    // Each of these gives a changed copy.
    [[nodiscard]] Reply header(std::string_view name, std::string value) const;
    [[nodiscard]] Reply after(Duration delay) const;
    [[nodiscard]] Reply held_by(const Gate& gate) const;
    // After the body or the last piece nothing more comes, and the answer does not end.
    [[nodiscard]] Reply then_silence() const { return then_held_by(Gate()); }
    // After the body or the last piece the answer ends only when the gate is released.
    [[nodiscard]] Reply then_held_by(const Gate& gate) const;
    // After the body or the last piece the connection is closed, before the answer has ended.
    [[nodiscard]] Reply then_drop() const;

  private:
    friend class Peer;

    net::Response response_;
    Duration delay_{};
    std::optional<Gate> before_;
    bool is_raw_ = false;
    std::vector<std::string> pieces_;
    Duration pause_{};
    bool endless_ = false;
    std::optional<Gate> before_end_;
    bool cut_ = false;
    std::optional<Conversation::Responder> responder_;
    bool accepts_by_hand_ = false;
};

struct KeptRequest : net::Request {
    std::chrono::steady_clock::time_point arrived;

    // Each is empty, or null, when the request has no such thing.
    std::string header(std::string_view name) const;
    std::string parameter(std::string_view key) const;  // of the query
    std::string field(std::string_view key) const;      // of a form in the body
    Json json() const;
};

// A request gets the first of these that exists: the next reply queued for its path, the next reply queued for any
// path, what `on` says for its path, what `otherwise` says, a 404. Paths are compared as sent, without the query.
//
// Every function may be called from any thread. The peer's end ends all delays, holds and streams.
class Peer {
  public:
    // Scripts run one at a time, so they may count without a lock. They must not wait: the reply does that.
    using Script = std::function<Reply(const KeptRequest&)>;

    Peer();
    explicit Peer(Script script) : Peer() { otherwise(std::move(script)); }
    explicit Peer(Reply reply) : Peer() { otherwise(std::move(reply)); }
    ~Peer();

    int port() const;
    // "http://127.0.0.1:<port>" and the path.
    std::string url(std::string_view path = "") const;

    void queue(std::vector<Reply> replies) { queue("", std::move(replies)); }
    void queue(const std::string& path, std::vector<Reply> replies);
    void on(const std::string& path, Script script);
    void on(const std::string& path, Reply reply);
    void otherwise(Script script) { on("", std::move(script)); }
    void otherwise(Reply reply) { on("", std::move(reply)); }

    // In the order of their arrival; all of them for an empty path. A request is kept before it is answered.
    std::vector<KeptRequest> requests(std::string_view path = "") const;
    // Waits until so many have arrived and gives all that have. Fails after kPatience.
    std::vector<KeptRequest> wait_for_requests(std::size_t count, std::string_view path = "") const;
    void forget_requests();

    // The peer's end of its first, second, ... WebSocket, once that is open. Fails after kPatience.
    std::shared_ptr<Conversation> wait_for_socket(std::size_t number = 1) const;

    // How many connections were opened to the peer, with or without a request.
    std::size_t connections() const;
    // The largest number of replies that were delayed, held or streaming at the same time.
    std::size_t most_at_once() const;
    // Waits until no reply is under way: an endless one ends when its caller has left. Fails after kPatience.
    void wait_until_idle() const;

    // From here on nothing listens on the port.
    void stop();

  private:
    class Impl;
    std::unique_ptr<Impl> impl_;
};

}  // namespace tavro::test
