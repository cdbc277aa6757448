#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "net/answers.h"

// The server's HTTP messages as bytes, apart from any socket.
namespace tavro::net {

// Reads one request from the bytes that it is given. It stops at the end of the head, so that the caller can decide on
// the body before any of it is taken.
class RequestParser {
  public:
    enum class Fault { malformed, head_too_large, body_too_large };

    explicit RequestParser(std::size_t head_limit);
    ~RequestParser();

    // Gives how many of the bytes it used. The rest must be given again, with whatever has arrived since.
    std::size_t take(std::string_view bytes);
    std::optional<Fault> fault() const;

    bool has_head() const;
    bool done() const;
    std::size_t head_bytes() const;

    // The body is appended to the request's, which the caller may empty in between.
    Request& request();
    // Makes it a fault when the body is longer, or is announced as longer.
    void limit_body(std::size_t bytes);

    // What the head says.
    std::uint64_t announced_length() const;  // 0 when it tells none
    bool is_http_1_0() const;
    bool keep_alive() const;

  private:
    class Impl;
    const std::unique_ptr<Impl> impl_;
};

Response answer_to(RequestParser::Fault fault);

// How an answer is put on the connection.
struct Framing {
    bool with_body = true;  // false for HEAD and for a status that has none
    bool closes = false;
};
Framing framing_of(const Response& response, RequestParser& request, bool may_keep_connection);

// The status line and the headers. Fails for a header that holds a line break.
std::string head_text(const Response& response, const Framing& framing);

bool breaks_line(std::string_view text);

}  // namespace tavro::net
