#include <algorithm>

#include "base/text.h"
#include "net/answers.h"
#include "net/internal/websocket_session.h"

namespace tavro::net {

namespace {

// Whether some header of that name holds the word in its list.
bool lists(const Headers& headers, std::string_view name, std::string_view word) {
    const auto is_word = [&](const std::string& item) { return ascii_iequals(trim(item), word); };
    return std::ranges::any_of(headers, [&](const auto& header) {
        return ascii_iequals(header.first, name) && std::ranges::any_of(split(header.second, ','), is_word);
    });
}

}  // namespace

std::optional<Response> websocket_refusal(const Request& request) {
    const auto& headers = request.headers;
    if (request.method != "GET") return plain_text(405, "Request method must be `GET`");
    if (!lists(headers, "connection", "upgrade")) return plain_text(400, "Connection header did not include 'upgrade'");
    if (!lists(headers, "upgrade", "websocket")) return plain_text(400, "`Upgrade` header did not include 'websocket'");
    if (!lists(headers, "sec-websocket-version", "13"))
        return plain_text(400, "`Sec-WebSocket-Version` header did not include '13'");
    if (!headers.find("sec-websocket-key")) return plain_text(400, "`Sec-WebSocket-Key` header missing");
    return std::nullopt;
}

Response accept_websocket(const Request& request, WebSocket::Options options) {
    if (auto refusal = websocket_refusal(request)) return std::move(*refusal);
    const std::string key(*request.headers.find("sec-websocket-key"));
    const auto carry = [key, options = std::move(options)](Socket socket, std::string_view first_bytes, Loop& loop) {
        return serve_websocket(std::move(socket), first_bytes, key, options, loop);
    };
    return {.status = 101, .upgrade = std::make_shared<Upgrade>(Upgrade{carry})};
}

}  // namespace tavro::net
