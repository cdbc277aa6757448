#include "remote_mcp/rpc_answer.h"

#include <algorithm>

#include "base/error.h"
#include "base/text.h"

namespace tavro {

namespace {

bool match_rpc_response(const Json& message, std::uint64_t id) {
    const Json& own = member(message, "id");
    return own.is_number_integer() && own == id && (message.contains("result") || !member(message, "error").is_null());
}

// The text is one message or a batch of them.
std::optional<Json> response_in(std::string_view text, std::uint64_t id) {
    auto value = parse_json(text);
    if (!value) return std::nullopt;
    if (!value->is_array()) return match_rpc_response(*value, id) ? std::move(value) : std::nullopt;
    for (auto& message : *value)
        if (match_rpc_response(message, id)) return std::move(message);
    return std::nullopt;
}

std::string_view take_line(std::string_view& stream) {
    auto line = stream.substr(0, stream.find('\n'));
    stream.remove_prefix(std::min(line.size() + 1, stream.size()));
    if (line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

// Takes the next event off the stream and gives its `data:` lines as one text.
std::string event_data_lines(std::string_view& stream) {
    constexpr std::string_view kField = "data:";
    std::string data;
    for (auto line = take_line(stream); !line.empty(); line = take_line(stream)) {
        if (!line.starts_with(kField)) continue;
        if (!data.empty()) data += '\n';
        data += trim(line.substr(kField.size()));
    }
    return data;
}

Json response_in_events(std::string_view stream, std::uint64_t id) {
    while (!stream.empty()) {
        const auto data = event_data_lines(stream);
        if (data.empty()) continue;
        if (auto response = response_in(data, id)) return std::move(*response);
    }
    throw Error("the server's event stream carried no answer to the request");
}

}  // namespace

Json read_rpc_answer(std::string_view content_type, std::string_view body, std::uint64_t id) {
    if (ascii_lower(content_type).find("text/event-stream") != std::string::npos) return response_in_events(body, id);
    if (auto response = response_in(body, id)) return std::move(*response);
    throw Error("the server's answer is not a JSON-RPC response");
}

}  // namespace tavro
