#include "remote_mcp/server_requests.h"

#include <spdlog/spdlog.h>

#include <algorithm>

#include "base/error.h"
#include "remote_mcp/rpc_answer.h"

namespace tavro {

namespace {

constexpr std::chrono::milliseconds kAnswerTimeout{5000};
// Some servers send nothing, not even a head, before they have something to ask.
constexpr std::chrono::milliseconds kPatience{500};
constexpr std::size_t kMostHeard = 4'000'000;

}  // namespace

void ServerRequests::answer(const Json& request) const {
    Json answer = {{"jsonrpc", "2.0"}, {"id", member(request, "id")}};
    if (member(request, "method") == "ping") {
        answer["result"] = Json::object();
    } else {
        answer["error"] = {{"code", kMethodNotFound}, {"message", "Method not found"}};
    }
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline_ - Deadline::clock::now());
    try {
        http_.send({.method = "POST",
                    .url = url_,
                    .headers = headers_,
                    .body = json_text(answer),
                    .timeout = std::min(left, kAnswerTimeout),
                    .cancel = cancel_,
                    .on_head = [](const net::Response&) { return false; },
                    .repeats_safely = true,
                    .public_only = true});
    } catch (const Error& error) {
        spdlog::debug("an MCP server did not take the answer to its request: {}", error.what());
    }
}

ServerListener::ServerListener(net::HttpClient& http, const std::string& url, const net::Headers& headers,
                               std::stop_token cancel)
    : cut_(std::move(cancel)),
      requests_(http, url, headers, cut_.token()),
      thread_([this, &http, url, headers] { listen(http, url, headers); }) {
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, kPatience, [&] { return settled_; });
}

void ServerListener::listen(net::HttpClient& http, const std::string& url, net::Headers headers) {
    constexpr std::uint64_t kNoCall = 0;
    RpcAnswerReader reader(kNoCall, [this](const Json& request) { requests_.answer(request); });
    std::size_t heard = 0;
    headers.set("Accept", "text/event-stream");
    try {
        http.send({.url = url,
                   .headers = std::move(headers),
                   .timeout = net::kNoTimeout,
                   .cancel = cut_.token(),
                   .on_head =
                       [&](const net::Response& head) {
                           reader.begin(net::visible_header(head.headers, "content-type").value_or(""));
                           mark_settled();
                           return net::is_success(head);
                       },
                   .on_body =
                       [&](std::string_view piece) {
                           heard += piece.size();
                           reader.add(piece);
                           return heard < kMostHeard;
                       },
                   .public_only = true});
    } catch (const std::exception& error) {
        spdlog::debug("nothing more is heard of an MCP server: {}", error.what());
    }
    mark_settled();
}

void ServerListener::mark_settled() {
    const std::lock_guard lock(mutex_);
    settled_ = true;
    changed_.notify_all();
}

}  // namespace tavro
