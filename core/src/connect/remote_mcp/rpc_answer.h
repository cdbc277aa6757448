#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"

namespace tavro {

// Codes of a JSON-RPC error.
inline constexpr int kMethodNotFound = -32601, kUnsupportedProtocol = -32022;

// Reads an answer's body, piece by piece, for the JSON-RPC response to the request of this id. The body is JSON or an
// event stream, in which the server may also send requests of its own and wait until they are answered.
class RpcAnswerReader {
  public:
    using TakeRequest = std::function<void(const Json& request)>;

    RpcAnswerReader(std::uint64_t id, TakeRequest on_request) : id_(id), on_request_(std::move(on_request)) {}

    // Comes first.
    void begin(std::string_view content_type);
    void add(std::string_view piece);
    // Whether the response is there already. A server may leave its event stream open behind it.
    bool has_response() const { return response_.has_value(); }
    // For after the last piece. The response has a `result` or an `error` that is not null. Everything else that the
    // body holds is passed over; a body without the response is an Error.
    Json response();

  private:
    void take_line();
    void take_event();
    void take_messages(std::string_view text);
    void take_message(Json message);

    const std::uint64_t id_;
    const TakeRequest on_request_;
    bool in_events_ = false;
    std::string rest_;  // the whole body where it is JSON, else the line that has not ended yet
    std::string event_;
    std::optional<Json> response_;
};

}  // namespace tavro
