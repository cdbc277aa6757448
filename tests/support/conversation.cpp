/*
 * Turns the callbacks of a WebSocket into calls that a test can wait on. The callbacks record the
 * socket, unanswered texts and the end under one mutex and signal the change, and the waiting
 * methods sleep until their condition holds or `kPatience` runs out.
 */
#include "support/conversation.h"

#include "base/error.h"
#include "support/eventually.h"

namespace tavro::test {

net::WebSocket::Options Conversation::keeping(net::WebSocket::Options limits) {
    // Holding `self` keeps the conversation alive as long as the callbacks exist. This needs an
    // owning `shared_ptr`, which `SocketCaller::call` creates.
    const auto record = [self = shared_from_this()](const auto& change) {
        std::lock_guard lock(self->mutex_);
        change();
        self->changed_.notify_all();
    };
    limits.on_open = [this, record](const auto& socket) { record([&] { socket_ = socket; }); };
    limits.on_text = [this, record](net::WebSocket& socket, std::string text) {
        // The responder runs without `mutex_`, so it may take locks of its own.
        if (!responder_ || !responder_(socket, text)) record([&] { texts_.push_back(std::move(text)); });
    };
    limits.on_end = [this, record](const auto& end) { record([&] { end_ = end; }); };
    return limits;
}

net::WebSocket& Conversation::socket() {
    const auto lock = wait_until("the WebSocket to open", [&] { return socket_ != nullptr; });
    return *socket_;
}

std::string Conversation::receive() {
    // Texts that came before the end are still handed out, and the end is an error once none is
    // left.
    const auto lock = wait_until("a text", [&] { return !texts_.empty() || end_; });
    if (texts_.empty()) throw Error("the WebSocket ended while the test waited for a text");
    auto text = std::move(texts_.front());
    texts_.pop_front();
    return text;
}

net::WebSocket::End Conversation::wait_for_end() {
    const auto lock = wait_until("the WebSocket to end", [&] { return end_.has_value(); });
    return *end_;
}

// Returns the lock still held, so the caller reads the state that met its condition.
std::unique_lock<std::mutex> Conversation::wait_until(std::string_view what, const std::function<bool()>& happened) {
    std::unique_lock lock(mutex_);
    if (!changed_.wait_for(lock, kPatience, happened)) throw Error("the test waited in vain for " + std::string(what));
    return lock;
}

std::shared_ptr<Conversation> SocketCaller::call(std::string url, net::Headers headers,
                                                 Conversation::Responder responder) {
    // Replacing four letters serves both schemes: `http` becomes `ws` and `https` becomes `wss`.
    if (url.starts_with("http")) url.replace(0, 4, "ws");
    auto conversation = std::make_shared<Conversation>(std::move(responder));
    client_.connect({.url = std::move(url), .headers = std::move(headers)}, conversation->keeping());
    return conversation;
}

}  // namespace tavro::test
