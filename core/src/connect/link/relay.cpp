/*
 * Keeps a background thread that asks for a token, opens the WebSocket with it, waits for the
 * connection's end and decides from the outcome whether to try again. `connect` starts the thread,
 * `stop` cancels and joins it, and the frames themselves go to a `RelayConnection` made for each
 * attempt.
 */
#include "link/relay.h"

#include <spdlog/spdlog.h>

namespace tavro {

namespace {

// RFC 6455 leaves the close codes from 4000 to 4999 to private agreement.
constexpr int kReplacedCode = 4000;
// The senders keep pace with the relay by the number of frames, so this limit is only the last resort.
constexpr std::size_t kMostQueuedBytes = 1024 * 1024 * 1024;

void replace_first(std::string& text, std::string_view from, std::string_view to) {
    if (const auto at = text.find(from); at != std::string::npos) text.replace(at, from.size(), to);
}

}  // namespace

std::string relay_address(std::string account_service) {
    replace_first(account_service, "https://", "wss://");
    replace_first(account_service, "http://", "ws://");
    return account_service + "/relay";
}

Relay::Relay(std::string address, AccessSource access, net::HttpClient& http, std::stop_token stop, Times times)
    : address_(std::move(address)), access_(std::move(access)), times_(times), services_(http, std::move(stop)) {}

void Relay::connect(const LocalServer& local) {
    const std::lock_guard switching(switching_);
    if (const auto now = status_.load(); now == Status::connecting || now == Status::connected) return;
    // The last run is over here, and its thread is joined before its cancel flag and the thread
    // itself are replaced.
    thread_.join();
    const auto cancel = cancel_.emplace(services_.stop.token()).token();
    // The thread reports under the mutex, so its first word comes after this one.
    const std::lock_guard lock(mutex_);
    thread_ = Thread([this, local, cancel] { report(run(local, cancel), cancel); });
    status_ = Status::connecting;
}

void Relay::stop() {
    const std::lock_guard switching(switching_);
    // The flag is raised before the status changes: a report that gets the mutex later sees it and
    // leaves "stopped" in place. The join comes after the mutex is released, since the thread may
    // be waiting for it in `report`.
    if (cancel_) cancel_->raise();
    {
        const std::lock_guard lock(mutex_);
        status_ = Status::stopped;
    }
    thread_.join();
}

std::string_view Relay::status() const {
    constexpr std::string_view kNames[] = {"stopped", "connecting", "connected", "replaced"};
    // The names must keep the order of `Status`, whose value is the index.
    return kNames[static_cast<int>(status_.load())];
}

void Relay::report(Status status, const std::stop_token& cancel) {
    const std::lock_guard lock(mutex_);
    if (!cancel.stop_requested()) status_ = status;
}

Relay::Status Relay::run(const LocalServer& local, const std::stop_token& cancel) {
    try {
        return keep_connected(local, cancel);
    } catch (const std::exception& error) {
        spdlog::error("relay: {}", error.what());
        return Status::stopped;
    }
}

Relay::Status Relay::keep_connected(const LocalServer& local, const std::stop_token& cancel) {
    std::string refused;
    // By default, failed attempts are followed by waits of 2, 4, 8, 16, 32 and then 60 seconds. A
    // lost connection sets the wait back to 2, and a failure right after it waits 4.
    for (auto wait = times_.first_wait;; wait = std::min(2 * wait, times_.longest_wait)) {
        const auto access = access_(refused);
        if (!access) return Status::stopped;
        const auto attempt = access->token.empty() ? Attempt::failed : hold_connection(*access, local, cancel);
        if (attempt == Attempt::replaced) return Status::replaced;
        if (attempt == Attempt::lost) wait = times_.first_wait;
        // Set after a 401 and cleared by other outcomes, so the next question names a token just
        // when this attempt saw it refused.
        refused = attempt == Attempt::refused ? access->token : "";
        report(Status::connecting, cancel);
        if (!sleep_for(cancel, wait)) return Status::stopped;
    }
}

Relay::Attempt Relay::hold_connection(const AccountAccess& access, const LocalServer& local,
                                      const std::stop_token& cancel) {
    // Cuts short both the handshake and the wait for the end. It is declared before the callback
    // that raises it and so outlives it.
    CancelFlag over(cancel);
    const std::stop_callback sign_in_ended(access.signed_in, [&] { over.raise(); });
    const auto connection = std::make_shared<RelayConnection>(services_, local);
    std::shared_ptr<net::WebSocket> socket;
    try {
        socket = services_.sockets.connect(
            {address_, {{"authorization", "Bearer " + access.token}}, times_.handshake, over.token()},
            {.message_limit = kLargestRelayFrame,
             .silence_limit = times_.silence,
             .queue_limit = kMostQueuedBytes,
             .on_open = [connection](const std::shared_ptr<net::WebSocket>& opened) { connection->begin(opened); },
             .on_text = [connection](net::WebSocket&, const std::string& text) { connection->receive(text); }});
    } catch (const net::ClientError& error) {
        return error.head() && error.head()->status == 401 ? Attempt::refused : Attempt::failed;
    } catch (const Error&) {
        return Attempt::failed;
    }
    report(Status::connected, cancel);
    const auto end = socket->wait_for_end(over.token());
    socket->close();
    connection->end();
    // Just this code from the peer stops the loop of `keep_connected`; otherwise two servers of
    // one account would keep pushing each other out.
    const bool replaced = end && end->cause == net::WebSocket::End::Cause::closed_by_peer && end->code == kReplacedCode;
    return replaced ? Attempt::replaced : Attempt::lost;
}

}  // namespace tavro
