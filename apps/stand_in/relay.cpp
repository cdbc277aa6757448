/*
 * Turns a web request into a question for the account's own server and waits for its reply. A
 * newly opened socket becomes the account's newest connection, and get sends a numbered frame down
 * it and sleeps. The socket callbacks wake it, either with the answer that carries its number or
 * because the connection ended. One mutex guards both maps.
 */
#include "stand_in/relay.h"

#include <utility>

#include "base/json_view.h"

namespace tavro::stand_in {

namespace {

constexpr int kReplaced = 4000;
constexpr auto kPatience = std::chrono::seconds(60);

net::Response response_of(JsonView frame) {
    const auto status = frame.count("status", 0);
    // A status of 101 or a missing one, read as 0, becomes 502, while 404 passes as it is.
    return {.status = status >= 200 && status <= 599 ? static_cast<int>(status) : 502,
            .headers = {{"content-type", frame["headers"].maybe_text("content-type").value_or("text/plain")}},
            .body = frame.text("body")};
}

}  // namespace

net::Response Relays::accept(const net::Request& request, const std::string& account) {
    const auto number = ++last_number_;
    return net::accept_websocket(
        request, {.on_open =
                      [=, this](const std::shared_ptr<net::WebSocket>& socket) {
                          keep_newer(account, {number, socket});
                      },
                  .on_text = [=, this](net::WebSocket&, std::string text) { take_answer(number, text); },
                  .on_end = [=, this](const net::WebSocket::End&) { give_up_on(number); }});
}

void Relays::keep_newer(const std::string& account, Connection opened) {
    const std::lock_guard lock(mutex_);
    auto& newest = newest_[account];
    // Opening callbacks may arrive out of order: if connection 8 is stored and 7 opens afterwards,
    // 7 is the one closed. An account's first connection meets the default number 0, whose empty
    // socket leaves nothing to close.
    const auto older = opened.number < newest.number ? opened : std::exchange(newest, opened);
    if (const auto socket = older.socket.lock()) socket->close(kReplaced);
}

void Relays::ping_all() {
    const std::lock_guard lock(mutex_);
    for (const auto& [account, connection] : newest_)
        if (const auto socket = connection.socket.lock()) socket->send(R"({"type":"ping"})");
}

std::optional<net::Response> Relays::get(const std::string& account, const std::string& target,
                                         const std::stop_token& stop) {
    std::unique_lock lock(mutex_);
    const auto& connection = newest_[account];
    const auto id = ++last_id_;
    const Json frame = {{"id", id}, {"method", "GET"}, {"path", target}, {"headers", Json::object()}};
    // The frame is sent under the lock that take_answer needs, so a quick answer cannot be looked
    // up before its waiting entry exists.
    if (const auto socket = connection.socket.lock(); !socket || !socket->send(json_text(frame))) return std::nullopt;
    const auto waiting = waiting_.emplace(id, Waiting{connection.number}).first;
    ended_.wait_for(lock, stop, kPatience, [&] { return waiting->second.ended; });
    // The entry leaves the map after a timeout or a stop too, so a late answer finds no one. In
    // those cases the answer is still empty.
    return std::move(waiting_.extract(waiting).mapped().answer);
}

// Only the connection that was asked may answer.
void Relays::take_answer(std::uint64_t connection, const std::string& text) {
    const Json frame = parse_json(text).value_or(nullptr);
    const std::lock_guard lock(mutex_);
    const auto waiting = waiting_.find(JsonView(frame).id("id"));
    if (waiting == waiting_.end() || waiting->second.connection != connection) return;
    waiting->second = {connection, true, response_of(frame)};
    ended_.notify_all();
}

void Relays::give_up_on(std::uint64_t connection) {
    const std::lock_guard lock(mutex_);
    // The |= keeps the mark of requests that have ended already and belong to other connections.
    for (auto& [id, waiting] : waiting_) waiting.ended |= waiting.connection == connection;
    ended_.notify_all();
}

}  // namespace tavro::stand_in
