/*
 * Sorts the frames of the relay under a mutex and hands the slow work to pools. A request is
 * replayed at the local server and answered under its id; a stream gets its own WebSocket to the
 * local hub, and texts pass through it both ways. Jobs and callbacks share ownership of the
 * connection and may run late, so they check whether it has ended or their stream has been
 * replaced.
 */
#include "link/relay_connection.h"

#include <spdlog/spdlog.h>

#include "jobs/shares.h"

namespace tavro {

namespace {

constexpr std::size_t kMostQueuedFrames = 64;
constexpr std::size_t kMostWaiting = 8 * 1024 * 1024;
constexpr auto kRequestTimeout = std::chrono::seconds(290);
constexpr auto kHubTimeout = std::chrono::seconds(5);
// The hub ends the stream of a silent companion, and may itself have nothing to say for any length of time.
constexpr auto kHubSilenceLimit = std::chrono::hours(24 * 365);

// Gives 0 for a missing, negative or non-integer number, which `begin_stream` refuses.
std::uint64_t stream_number(JsonView frame) {
    const auto& sid = frame.json("sid");
    return sid.is_number_unsigned() ? sid.get<std::uint64_t>() : 0;
}

void log_failure_of(const auto& work) {
    try {
        work();
    } catch (const std::exception& error) {
        spdlog::error("relay: {}", error.what());
    }
}

std::string close_frame(std::uint64_t sid) { return json_text({{"t", "stream_close"}, {"sid", sid}}); }

}  // namespace

RelayServices::~RelayServices() {
    // Raised first, so that jobs in a long wait can give up before the pools stop. The openings
    // stop before the pool through which their sockets work.
    stop.raise();
    openings.stop();
    pool.stop();
}

void RelayConnection::receive(std::string_view text) {
    auto value = parse_json(text).value_or(Json());
    const JsonView frame = value;
    const auto kind = frame.text("t");
    const auto sid = stream_number(frame);

    const std::lock_guard lock(mutex_);
    if (ended_.raised()) return;
    if (frame.text("type") == "ping") {
        socket_->send(R"({"type":"pong"})");
    } else if (kind == "stream_open") {
        begin_stream(sid, frame.text("path"));
    } else if (kind == "stream_data") {
        pass_to_hub(sid, frame.text("data"));
    } else if (kind == "stream_close") {
        remove_stream(sid);
    } else if (value.contains("id")) {
        // The new frame is not counted yet: with 1 MB waiting, one of 20 MB is accepted, and later
        // ones get the 503 until it has a thread.
        if (waiting_size_ > kMostWaiting) {
            socket_->send(json_text(relay_refusal(frame, 503, "too many requests wait")));
            return;
        }
        enqueue(std::move(value), text.size());
    }
}

void RelayConnection::end() {
    // Raised before the mutex is taken: a frame handled earlier has its stream removed below, and
    // a later one sees the flag and adds nothing.
    ended_.raise();
    const std::lock_guard lock(mutex_);
    while (!streams_.empty()) remove_stream(streams_.begin()->first)->discarded = true;
}

// One client's slow requests keep those of others waiting here as little as at the server itself.
void RelayConnection::enqueue(Json request, std::size_t size) {
    // Worked out before the call, because the lambda takes `request` by move.
    const auto shares = request_shares(Asking::agent, "", relay_client(request));
    waiting_size_ += size;
    services_.pool.post(
        [self = shared_from_this(), size, request = std::move(request)] {
            {
                const std::lock_guard lock(self->mutex_);
                self->waiting_size_ -= size;
            }
            if (!self->ended_.raised()) log_failure_of([&] { self->replay(request); });
        },
        shares);
}

// Runs without the mutex, since the server may take minutes. The request is cancelled by the stop
// of the services, not by the end of this connection.
void RelayConnection::replay(const Json& frame) {
    const auto answer = relay_replay_request(frame, local_, services_.http, kRequestTimeout, services_.stop.token());
    if (socket_->wait_for_room(kMostQueuedFrames, ended_.token())) socket_->send(json_text(answer));
}

void RelayConnection::begin_stream(std::uint64_t sid, std::string_view path) {
    if (sid == 0 || path != "/hub") {
        socket_->send(close_frame(sid));
        return;
    }
    // The mark lets an opening that is still queued for the old stream return at once.
    if (const auto replaced = remove_stream(sid)) replaced->discarded = true;
    const auto stream = streams_[sid] = std::make_shared<Stream>(Stream{sid});
    services_.openings.post(
        [self = shared_from_this(), stream] { log_failure_of([&] { self->open_stream(stream); }); });
}

void RelayConnection::open_stream(const StreamPointer& stream) {
    std::unique_lock lock(mutex_);
    if (stream->discarded) return;
    // Connecting under the mutex would hold up `receive` and the callbacks, which need it too.
    lock.unlock();

    const auto self = shared_from_this();
    std::shared_ptr<net::WebSocket> hub;
    try {
        hub = services_.sockets.connect(
            {local_.url("ws", "/hub"), local_.authorization(), kHubTimeout, ended_.token()},
            {.message_limit = kLargestRelayFrame,
             .silence_limit = kHubSilenceLimit,
             .on_text = [self, stream](net::WebSocket&,
                                       std::string text) { self->pass_to_relay(stream, std::move(text)); },
             .on_end = [self, stream](const net::WebSocket::End&) { self->finish_stream(stream); }});
    } catch (const Error&) {
        return finish_stream(stream);
    }

    lock.lock();
    // Setting the hub and sending the early texts under one lock keeps their order: if two texts
    // came early, a third waits for the mutex and goes out after them.
    stream->hub = hub;
    for (auto& text : std::exchange(stream->early_texts, {})) hub->send(std::move(text));
    // A stream removed while it was connecting had no hub to close then, so it is closed here.
    if (!is_current(stream)) hub->close();
}

void RelayConnection::pass_to_hub(std::uint64_t sid, std::string text) {
    const auto entry = streams_.find(sid);
    if (entry == streams_.end()) return;
    if (auto& stream = *entry->second; stream.hub) {
        stream.hub->send(std::move(text));
    } else {
        stream.early_texts.push_back(std::move(text));
    }
}

void RelayConnection::pass_to_relay(const StreamPointer& stream, std::string text) {
    auto frame = json_text({{"t", "stream_data"}, {"sid", stream->sid}, {"data", std::move(text)}});
    // Waits before locking, so that a full queue does not block `receive`. The stream may end
    // meanwhile, hence the check afterwards.
    if (!socket_->wait_for_room(kMostQueuedFrames, ended_.token())) return;
    const std::lock_guard lock(mutex_);
    if (is_current(stream)) socket_->send(std::move(frame));
}

void RelayConnection::finish_stream(const StreamPointer& stream) {
    const std::lock_guard lock(mutex_);
    // The number may be a successor's by now.
    if (!is_current(stream)) return;
    streams_.erase(stream->sid);
    socket_->send(close_frame(stream->sid));
}

RelayConnection::StreamPointer RelayConnection::remove_stream(std::uint64_t sid) {
    // Taken out of the map before the hub closes, so that `finish_stream` finds it no longer
    // current and sends no close frame for it.
    const auto entry = streams_.extract(sid);
    if (!entry) return nullptr;
    if (entry.mapped()->hub) entry.mapped()->hub->close();
    return entry.mapped();
}

bool RelayConnection::is_current(const StreamPointer& stream) const {
    const auto entry = streams_.find(stream->sid);
    // Compares the pointers, because the relay can use a number again for a new stream.
    return entry != streams_.end() && entry->second == stream;
}

}  // namespace tavro
