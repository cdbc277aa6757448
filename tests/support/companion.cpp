/*
 * Plays the browser extension on a WebSocket to the server's `/hub`. Incoming texts go to
 * `respond` first: it counts pongs and answers calls by the script, and what it declines waits in
 * the conversation for `receive`. Sending and connecting end with a ping, whose pong shows that
 * the server has caught up.
 */
#include "support/companion.h"

#include "support/eventually.h"
#include "support/server.h"

namespace tavro::test {

Companion::Companion(const std::string& server_address, const std::string& person, net::Headers headers) {
    headers.add("authorization", "Bearer " + kServiceToken);
    if (!person.empty()) headers.add("x-tavro-person", person);
    conversation_ = caller_.call(server_address + "/hub", std::move(headers),
                                 [this](auto& socket, const auto& text) { return respond(socket, text); });
    wait_until_handled();
}

void Companion::tell(const Json& message) {
    conversation_->send(json_text(message));
    wait_until_handled();
}

void Companion::share(const std::string& site, const Json& cookies, const Json& headers) {
    tell({{"t", "share"}, {"site", site}, {"cookies", cookies}, {"headers", headers}});
}

Json Companion::receive() { return parse_json(conversation_->receive()).value(); }

void Companion::on_call(Script script) {
    const std::lock_guard lock(mutex_);
    script_ = std::move(script);
}

std::vector<Json> Companion::take_calls() {
    const std::lock_guard lock(mutex_);
    return std::exchange(calls_, {});
}

// Returns false to leave the text to `receive`, which includes a "fetch" or "run" while no script
// is set.
bool Companion::respond(net::WebSocket& socket, const std::string& text) {
    const auto message = parse_json(text).value();
    const auto& kind = message.at("t");
    // Held while the script runs, so a script must not call `on_call` or `take_calls`: the mutex
    // is not recursive.
    const std::lock_guard lock(mutex_);
    if (kind == "pong") {
        ++pongs_;
        return true;
    }
    if (!script_ || (kind != "fetch" && kind != "run")) return false;
    calls_.push_back(message);
    Json reply = {{"t", kind == "run" ? "ran" : "fetched"}, {"id", message.at("id")}};
    // Members from the script win, so a `t` or `id` among them would replace the one set above.
    reply.update(script_(message));
    socket.send(json_text(reply));
    return true;
}

// The server handles the messages of a connection in their order, so a pong proves that all before it are through.
void Companion::wait_until_handled() {
    const auto pongs = [this] {
        const std::lock_guard lock(mutex_);
        return pongs_;
    };
    // Counted before the ping is sent, so an earlier pong can't end the wait.
    const auto before = pongs();
    if (!conversation_->send(R"({"t":"ping"})") || !eventually([&] { return pongs() > before; }))
        throw Error("the companion's ping was not answered");
}

Json fetched(int status, const std::string& body, const std::string& content_type, const std::string& final_url) {
    return {{"status", status}, {"ctype", content_type}, {"body", body}, {"final_url", final_url}};
}

}  // namespace tavro::test
