/*
 * Picks the response to one request out of an HTTP body that arrives in pieces, either plain JSON
 * or an event stream. `begin` sets the form, `add` takes the pieces, and `response` ends the
 * reading and should be called once, as it moves the result out. Requests from the server are
 * handed to on_request_ on the way.
 */
#include "remote_mcp/rpc_answer.h"

#include <utility>

#include "base/error.h"
#include "base/text.h"

namespace tavro {

namespace {

bool match_rpc_response(const Json& message, std::uint64_t id) {
    const Json& own = member(message, "id");
    // A server's own request may carry the same id, but it has neither result nor error.
    return own.is_number_integer() && own == id && (message.contains("result") || !member(message, "error").is_null());
}

}  // namespace

void RpcAnswerReader::begin(std::string_view content_type) {
    in_events_ = ascii_lower(content_type).find("text/event-stream") != std::string::npos;
}

void RpcAnswerReader::add(std::string_view piece) {
    while (in_events_ && !piece.empty()) {
        const auto end = piece.find('\n');
        // A line may be split between pieces, so its parts gather in rest_ until the line break
        // comes.
        rest_ += piece.substr(0, end);
        if (end == piece.npos) return;
        piece.remove_prefix(end + 1);
        take_line();
    }
    rest_ += piece;
}

Json RpcAnswerReader::response() {
    if (in_events_) {
        // The stream may end without a line break or a closing empty line, so both leftovers are
        // handled here.
        take_line();
        take_event();
    } else {
        take_messages(rest_);
    }
    if (response_) return std::move(*response_);
    throw Error(in_events_ ? "the server's event stream carried no answer to the request"
                           : "the server's answer is not a JSON-RPC response");
}

// An empty line ends an event, whose `data:` lines are one text.
void RpcAnswerReader::take_line() {
    constexpr std::string_view kField = "data:";
    auto line = std::exchange(rest_, {});
    if (line.ends_with('\r')) line.pop_back();
    if (line.empty()) return take_event();
    if (!line.starts_with(kField)) return;
    if (!event_.empty()) event_ += '\n';
    event_ += trim(std::string_view(line).substr(kField.size()));
}

void RpcAnswerReader::take_event() { take_messages(std::exchange(event_, {})); }

// The text is one message or a batch of them.
void RpcAnswerReader::take_messages(std::string_view text) {
    auto value = valid_utf8(text) ? parse_json(text) : parse_json(clean_utf8(text));
    if (!value) return;
    if (!value->is_array()) return take_message(std::move(*value));
    for (auto& message : *value) take_message(std::move(message));
}

void RpcAnswerReader::take_message(Json message) {
    // The first match wins, and later messages, requests included, are dropped.
    if (response_) return;
    if (match_rpc_response(message, id_)) {
        response_ = std::move(message);
    } else if (member(message, "method").is_string() && !member(message, "id").is_null()) {
        on_request_(message);
    }
}

}  // namespace tavro
