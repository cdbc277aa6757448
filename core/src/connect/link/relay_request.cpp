#include "link/relay_request.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "net/http.h"

namespace tavro {

namespace {

// Whatever the relay sends arrives with the service token, so these lists are all that stands between the vendor and
// the server's other routes.
constexpr std::string_view kMethods[] = {"GET", "POST", "DELETE"};
constexpr std::string_view kPaths[] = {"/mcp", "/health", "/oauth/mcp/callback"};
constexpr std::string_view kRequestHeaders[] = {"accept", "content-type", "mcp-session-id", "x-tavro-client",
                                                "mcp-protocol-version"};
constexpr std::string_view kAnswerHeaders[] = {"content-type", "mcp-session-id"};
constexpr std::size_t kLargestAnswer = 256 * 1024 * 1024;

bool is_control(unsigned char c) { return c < 0x20 || c == 0x7f; }

bool is_allowed(std::string_view method, std::string_view path) {
    return std::ranges::count(kMethods, method) && std::ranges::count(kPaths, path.substr(0, path.find('?'))) &&
           std::ranges::none_of(path, [](char c) { return is_control(c) || c == ' '; });
}

// Absent when a value holds a control character: a line break in it would begin a header of the sender's choice. Also
// when the workspace's name is blank.
std::optional<net::Headers> request_headers(JsonView frame, const LocalServer& local) {
    auto headers = local.authorization();
    // Whatever it names is judged by the server: without the header, or with a blank one, the request would reach the
    // default workspace.
    const auto workspace = frame.text("workspace");
    if (std::ranges::any_of(workspace, is_control)) return std::nullopt;
    if (!workspace.empty() && trim(workspace).empty()) return std::nullopt;
    if (!workspace.empty()) headers.add("x-tavro-local-workspace", workspace);
    for (const auto& [name, value] : frame.object("headers").items()) {
        if (!value.is_string() || !std::ranges::count(kRequestHeaders, ascii_lower(name))) continue;
        if (std::ranges::any_of(value.text(), is_control)) return std::nullopt;
        headers.add(name, value);
    }
    return headers;
}

// Absent when no answer began. One that broke off has no body.
std::optional<net::Response> answer_to(const net::ClientRequest& request, net::HttpClient& http) {
    try {
        return http.send(request);
    } catch (const net::ClientError& error) {
        return error.head();
    }
}

Json answer_frame(JsonView request, net::Response answer) {
    auto headers = Json::object();
    for (const auto name : kAnswerHeaders)
        if (const auto value = net::visible_header(answer.headers, name)) headers[std::string(name)] = *value;
    return {{"id", request.json("id")},
            {"status", answer.status},
            {"headers", std::move(headers)},
            {"body", std::move(answer.body)}};
}

}  // namespace

std::string LocalServer::url(std::string_view scheme, std::string_view path) const {
    return fmt::format("{}://127.0.0.1:{}{}", scheme, port, path);
}

std::string relay_client(JsonView frame) {
    for (const auto& [name, value] : frame.object("headers").items())
        if (ascii_iequals(name, "x-tavro-client")) return text_or_empty(value);
    return "";
}

Json relay_refusal(JsonView frame, int status, std::string_view reason) {
    return answer_frame(frame, {.status = status, .body = std::string(reason)});
}

Json relay_replay_request(JsonView frame, const LocalServer& local, net::HttpClient& http,
                          std::chrono::milliseconds timeout, const std::stop_token& cancel) {
    const auto method = upper(frame.text("method")), path = frame.text("path");
    if (!is_allowed(method, path)) return relay_refusal(frame, 403, "path refused");

    std::optional<net::Response> answer;
    if (auto headers = request_headers(frame, local)) {
        answer = answer_to({.method = method,
                            .url = local.url("http", path),
                            .headers = std::move(*headers),
                            .body = method == "POST" ? frame.text("body") : "",
                            .timeout = timeout,
                            .cancel = cancel,
                            .max_bytes = kLargestAnswer},
                           http);
    }
    if (!answer) return relay_refusal(frame, 502, "local server unreachable");
    return answer_frame(frame, std::move(*answer));
}

}  // namespace tavro
