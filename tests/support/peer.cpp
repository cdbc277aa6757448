/*
 * Runs an HTTP server on loopback that keeps each request and answers it from queued replies or
 * scripts. A reply goes out as an ordinary response, as a WebSocket, or piece by piece on the bare
 * socket, which lets it be malformed, slow or cut short. Requests are handled on other threads
 * than the test's, so queues, scripts, kept requests, sockets and counters share one mutex, and a
 * condition variable wakes the functions that wait for them. Stopping first ends the replies that
 * rest or are held, then the server.
 */
#include "support/peer.h"

#include <fmt/format.h>

#include <boost/asio/write.hpp>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>

#include "base/cancel.h"
#include "base/error.h"
#include "base/text.h"
#include "net/answers.h"
#include "net/internal/loop.h"
#include "net/server.h"
#include "support/eventually.h"
#include "support/raw_socket.h"

namespace tavro::test {

namespace {

// A caller that does not read, or does not answer a close, should not slow the end of a test.
constexpr auto kStopGrace = std::chrono::milliseconds(100);
constexpr std::size_t kBodyLimit = 256 * 1024 * 1024;

}  // namespace

Reply Reply::status(int status) { return text("", status); }

Reply Reply::text(std::string body, int status) { return net::Response{.status = status, .body = std::move(body)}; }

Reply Reply::json(const Json& value, int status) {
    return text(json_text(value), status).header("content-type", "application/json");
}

// Only the body is sent, so a status or header set on such a reply has no effect. An empty body
// sends nothing and just closes, which is how a drop works.
Reply Reply::raw(std::string bytes) {
    auto reply = text(std::move(bytes));
    reply.is_raw_ = true;
    return reply;
}

// Without pieces this is an ordinary empty 200, unless a gate or a cut is added for its end.
Reply Reply::stream(std::vector<std::string> pieces, Duration pause) {
    auto reply = status(200);
    reply.pieces_ = std::move(pieces);
    reply.pause_ = pause;
    return reply;
}

Reply Reply::endless(std::string piece, Duration pause) {
    auto reply = stream({std::move(piece)}, pause);
    reply.endless_ = true;
    return reply;
}

Reply Reply::websocket(Conversation::Responder responder) {
    auto reply = status(101);
    reply.responder_ = std::move(responder);
    return reply;
}

// The handshake answer depends on the key in the request, so it is put before these bytes only
// when the reply is given.
Reply Reply::frames(std::string bytes) {
    auto reply = raw(std::move(bytes));
    reply.accepts_by_hand_ = true;
    return reply;
}

Reply Reply::header(std::string_view name, std::string value) const {
    auto reply = *this;
    // A message may set several cookies; any other header is replaced.
    if (ascii_iequals(name, "set-cookie")) {
        reply.response_.headers.add(std::string(name), std::move(value));
    } else {
        reply.response_.headers.set(name, std::move(value));
    }
    return reply;
}

Reply Reply::after(Duration delay) const {
    auto reply = *this;
    reply.delay_ = delay;
    return reply;
}

// The copied gate shares its stop state with the test's, so one release frees every copy of the
// reply.
Reply Reply::held_by(const Gate& gate) const {
    auto reply = *this;
    reply.before_ = gate;
    return reply;
}

Reply Reply::then_held_by(const Gate& gate) const {
    auto reply = *this;
    reply.before_end_ = gate;
    return reply;
}

// The cut alone makes the reply count as streamed, so even a plain text goes out chunked and lacks
// its last chunk.
Reply Reply::then_drop() const {
    auto reply = *this;
    reply.cut_ = true;
    return reply;
}

std::string KeptRequest::header(std::string_view name) const { return std::string(headers.find(name).value_or("")); }

std::string KeptRequest::parameter(std::string_view key) const { return net::query_value(query, key).value_or(""); }

std::string KeptRequest::field(std::string_view key) const { return net::query_value(body, key).value_or(""); }

Json KeptRequest::json() const { return parse_json(body).value_or(Json()); }

class Peer::Impl {
  public:
    ~Impl() { stop(); }

    void stop() {
        // Raised before the server stops, so that replies resting or held at a gate give up
        // instead of outlasting it. Both calls happen again in the destructor after an explicit
        // stop.
        ending_.raise();
        server.stop();
    }

    // The caller must hold the mutex.
    std::vector<KeptRequest> kept_for(std::string_view path) const {
        std::vector<KeptRequest> found;
        for (const auto& request : kept)
            if (path.empty() || request.path == path) found.push_back(request);
        return found;
    }

    // The empty path stands for any path in both maps.
    std::mutex mutex;
    // Notified when a request is kept, a WebSocket opens or a reply ends; the waiting functions
    // depend on all three.
    std::condition_variable changed;
    std::map<std::string, std::deque<Reply>> queues;
    std::map<std::string, std::shared_ptr<Script>> scripts;
    std::vector<KeptRequest> kept;
    std::vector<std::shared_ptr<Conversation>> sockets;
    std::size_t under_way = 0;
    std::size_t most_under_way = 0;

  private:
    // One reply while it is given.
    class Playing {
      public:
        // Counts the reply as under way for as long as this object lives. The time a script takes
        // is not counted, because the reply exists before this is built.
        Playing(Impl& peer, Reply reply) : peer_(peer), reply_(std::move(reply)) {
            std::lock_guard lock(peer_.mutex);
            peer_.most_under_way = std::max(peer_.most_under_way, ++peer_.under_way);
        }
        ~Playing() {
            std::lock_guard lock(peer_.mutex);
            --peer_.under_way;
            peer_.changed.notify_all();
        }

        // Absent when the reply goes out by hand, as the bytes that `next_bytes` gives.
        std::optional<net::Response> begin(const KeptRequest& request) {
            // The gate comes first and the delay starts after its release. Both fail only when the
            // peer ends, and the caller then sees a closed connection without an answer.
            if (!passes(reply_.before_) || !rests(reply_.delay_)) {
                reply_ = Reply::drop();
            } else if (reply_.responder_) {
                return peer_.accept_socket(request, *reply_.responder_);
            } else if (reply_.accepts_by_hand_) {
                reply_.response_.body.insert(0, handshake_answer(request.header("sec-websocket-key")));
            } else if (!reply_.is_raw_ && (!streams() || request.method == "HEAD")) {
                // A HEAD request gets a streamed reply this way too, since its answer may not
                // carry chunks.
                return std::move(reply_.response_);
            }
            return std::nullopt;
        }

        // Absent once the connection is to be closed.
        std::optional<std::string> next_bytes() {
            const auto& pieces = reply_.pieces_;
            // The names bind by position, so they must match the members of net::Response in
            // number and order.
            auto& [status, headers, body, upgrade, later] = reply_.response_;
            // The first call gives the head together with the body, if there is one; later calls
            // give the pieces and then the end.
            if (!std::exchange(has_begun_, true)) {
                if (reply_.is_raw_) return std::move(body);
                auto head = fmt::format("HTTP/1.1 {} Scripted\r\n", status);
                for (const auto& [name, value] : headers) head += fmt::format("{}: {}\r\n", name, value);
                return head + "transfer-encoding: chunked\r\nconnection: close\r\n\r\n" + chunk(body);
            }
            if (reply_.endless_ || given_ < pieces.size()) {
                // The pause lies between pieces, never before the first. If the peer ends during
                // it, the body stays without its last chunk.
                if (given_ > 0 && !rests(reply_.pause_)) return std::nullopt;
                // An endless reply has one piece, so the index is always 0 there. For the others
                // given_ is below the size and the remainder changes nothing.
                return chunk(pieces[given_++ % pieces.size()]);
            }
            // The gate is waited for before the cut is looked at, so a reply with both is held
            // first and then dropped. has_ended_ makes the call after the last chunk return
            // nothing, which closes the connection.
            const bool ends = streams() && !has_ended_ && passes(reply_.before_end_) && !reply_.cut_;
            has_ended_ = true;
            return ends ? std::optional("0\r\n\r\n") : std::nullopt;
        }

      private:
        bool streams() const { return !reply_.pieces_.empty() || reply_.before_end_ || reply_.cut_; }

        // An empty piece must give no bytes, because a chunk of size 0 would end the body. A piece
        // of 26 bytes gets the size line "1a".
        static std::string chunk(std::string_view piece) {
            return piece.empty() ? "" : fmt::format("{:x}\r\n{}\r\n", piece.size(), piece);
        }

        // False when the peer ended before the time was over. Without a time it does not sleep but
        // still notices the end.
        bool rests(Reply::Duration time) const {
            return time.count() == 0 ? !peer_.ending_.raised() : sleep_for(peer_.ending_.token(), time);
        }

        // Blocks its thread until the gate is released or the peer ends, and is true only for a
        // release without an end. If the gate is already open, the callback runs while it is being
        // constructed and the sleep returns at once. The callback is destroyed before the flag it
        // raises, so the flag must stay declared first.
        bool passes(const std::optional<Gate>& gate) const {
            if (!gate) return true;
            CancelFlag either(peer_.ending_.token());
            const std::stop_callback on_release(gate->released(), [&] { either.raise(); });
            return !sleep_for(either.token(), std::chrono::hours(24)) && !peer_.ending_.raised();
        }

        Impl& peer_;
        Reply reply_;
        bool has_begun_ = false, has_ended_ = false;
        std::size_t given_ = 0;
    };

    Reply reply_to(const KeptRequest& request) {
        std::unique_lock lock(mutex);
        // Kept before a reply is chosen, so a test can wait for a request whose reply is still
        // held.
        kept.push_back(request);
        changed.notify_all();
        for (const auto& path : {request.path, std::string()}) {
            const auto queue = queues.find(path);
            // A used-up queue stays in the map, so being found is not enough.
            if (queue == queues.end() || queue->second.empty()) continue;
            auto reply = std::move(queue->second.front());
            queue->second.pop_front();
            return reply;
        }
        const auto found = scripts.find(scripts.contains(request.path) ? request.path : "");
        if (found == scripts.end()) return Reply::status(404);
        // Shares ownership, so the script survives a call of `on` that replaces it while it runs.
        const auto script = found->second;
        // A script may call the peer's functions.
        lock.unlock();
        // Taken only after the other mutex is released. A running script holds this one and may
        // take the other through the peer's functions, so the reverse order could deadlock.
        std::lock_guard one_at_a_time(script_mutex_);
        return (*script)(request);
    }

    net::Response accept_socket(const net::Request& request, Conversation::Responder responder) {
        const auto conversation = std::make_shared<Conversation>(std::move(responder));
        auto options = conversation->keeping();
        // The conversation's own hook runs before the conversation is listed, so wait_for_socket
        // cannot hand it out earlier. The list follows the order of opening, not of the requests.
        options.on_open = [this, conversation, keep = options.on_open](const auto& socket) {
            keep(socket);
            std::lock_guard lock(mutex);
            sockets.push_back(conversation);
            changed.notify_all();
        };
        return net::accept_websocket(request, std::move(options));
    }

    net::Response answer(const net::Request& request) {
        // The time is taken before a script, gate or delay can add to it.
        const KeptRequest arrived{request, std::chrono::steady_clock::now()};
        const auto playing = std::make_shared<Playing>(*this, reply_to(arrived));
        if (auto response = playing->begin(arrived)) return std::move(*response);
        const auto carry = [playing](net::Socket socket, std::string_view, net::Loop& loop) {
            return send_by_hand(playing, std::move(socket), loop);
        };
        // The upgrade serves only to get hold of the bare socket. The head, if any, comes from
        // next_bytes.
        return {.upgrade = std::make_shared<net::Upgrade>(net::Upgrade{carry})};
    }

    static net::asio::awaitable<void> send_by_hand(std::shared_ptr<Playing> playing, net::Socket socket,
                                                   net::Loop& loop) {
        const auto close = [&] {
            net::ErrorCode ignored;
            socket.close(ignored);
        };
        net::Alarm alarm(socket.get_executor(), close, loop.stop_token(), close);
        std::optional<std::string> bytes;
        // next_bytes may sleep at a gate or in a pause, so it runs on the pool and does not block
        // the loop.
        const std::function<void()> fetch = [&] { bytes = playing->next_bytes(); };
        while (true) {
            const bool ran = co_await loop.on_pool(fetch);
            if (!ran || !bytes) break;
            // The buffer only points into bytes, which must stay unchanged until the write is
            // done.
            const auto buffer = net::asio::buffer(*bytes);
            const auto [error, size] = co_await net::asio::async_write(socket, buffer, net::kAsTuple);
            // A failed write is how an endless reply learns that its caller has left.
            if (error) break;
        }
        // Gives up this share of the reply before draining, so that a caller who lingers does not
        // by itself keep the reply under way.
        playing.reset();
        // What the caller still sends must not reset the connection before it has read everything.
        alarm.set(net::Clock::now() + kPatience);
        co_await net::drain(socket);
    }

    std::mutex script_mutex_;
    // Members are destroyed in reverse order, so this flag and the pool must stay above the
    // server, whose handlers use them.
    CancelFlag ending_;
    BlockingPool pool_;

  public:
    // Last, because it serves from its construction on.
    net::Server server{{.stop_grace = kStopGrace}, pool_, [this](const net::Request&) {
                           return net::Plan{.body_limit = kBodyLimit,
                                            .handle = [this](const net::Request& request) { return answer(request); }};
                       }};
};

Peer::Peer() : impl_(std::make_unique<Impl>()) {}

Peer::~Peer() = default;

int Peer::port() const { return impl_->server.port(); }

std::string Peer::url(std::string_view path) const { return fmt::format("http://127.0.0.1:{}{}", port(), path); }

// Adds behind what is already queued, whereas `on` replaces the script of its path.
void Peer::queue(const std::string& path, std::vector<Reply> replies) {
    std::lock_guard lock(impl_->mutex);
    for (auto& reply : replies) impl_->queues[path].push_back(std::move(reply));
}

void Peer::on(const std::string& path, Script script) {
    std::lock_guard lock(impl_->mutex);
    impl_->scripts[path] = std::make_shared<Script>(std::move(script));
}

void Peer::on(const std::string& path, Reply reply) {
    on(path, Script([reply = std::move(reply)](const KeptRequest&) { return reply; }));
}

std::vector<KeptRequest> Peer::requests(std::string_view path) const {
    std::lock_guard lock(impl_->mutex);
    return impl_->kept_for(path);
}

std::vector<KeptRequest> Peer::wait_for_requests(std::size_t count, std::string_view path) const {
    std::unique_lock lock(impl_->mutex);
    std::vector<KeptRequest> found;
    // The condition refills found under the lock, so the result, or the count in the error, is the
    // latest state.
    if (!impl_->changed.wait_for(lock, kPatience, [&] { return (found = impl_->kept_for(path)).size() >= count; }))
        throw Error(fmt::format("the peer got {} of {} requests for '{}'", found.size(), count, path));
    return found;
}

void Peer::forget_requests() {
    std::lock_guard lock(impl_->mutex);
    impl_->kept.clear();
}

// Numbers start at 1. Closed sockets stay in the list, so they still count.
std::shared_ptr<Conversation> Peer::wait_for_socket(std::size_t number) const {
    std::unique_lock lock(impl_->mutex);
    if (!impl_->changed.wait_for(lock, kPatience, [&] { return impl_->sockets.size() >= number; }))
        throw Error(fmt::format("the peer got {} of {} WebSockets", impl_->sockets.size(), number));
    return impl_->sockets.at(number - 1);
}

std::size_t Peer::connections() const { return impl_->server.accepted(); }

std::size_t Peer::most_at_once() const {
    std::lock_guard lock(impl_->mutex);
    return impl_->most_under_way;
}

void Peer::wait_until_idle() const {
    std::unique_lock lock(impl_->mutex);
    if (!impl_->changed.wait_for(lock, kPatience, [&] { return impl_->under_way == 0; }))
        throw Error(fmt::format("the peer is still giving {} replies", impl_->under_way));
}

void Peer::stop() { impl_->stop(); }

}  // namespace tavro::test
