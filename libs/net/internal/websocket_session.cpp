#include "net/internal/websocket_session.h"

#include <fmt/format.h>

#include <boost/asio/write.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/websocket/stream.hpp>
#include <condition_variable>
#include <deque>

#include "base/crypto.h"
#include "net/internal/frame_stream.h"

namespace tavro::net {

namespace {

namespace websocket = boost::beast::websocket;
using Cause = WebSocket::End::Cause;

constexpr auto kHandshakeTime = std::chrono::seconds(10);
constexpr auto kCloseTime = std::chrono::seconds(5);
// The calling side masks a message in pieces of this size.
constexpr std::size_t kWritePiece = 32 * 1024;
constexpr int kTooLargeCode = 1009;

// The calling side must mask what it sends.
std::string close_frame(int code, bool masked) {
    const auto mask = masked ? random_bytes(4) : std::string();
    const auto payload = [&](int at, int byte) { return static_cast<char>(masked ? byte ^ mask[at] : byte); };
    return (masked ? "\x88\x82" : "\x88\x02") + mask + payload(0, code >> 8) + payload(1, code);
}

// One coroutine reads and calls the handlers; a second one runs while there is something to send. Both run on the
// socket's strand. Other threads touch only the members under the mutex.
class Session : public WebSocket, public std::enable_shared_from_this<Session> {
  public:
    Session(std::shared_ptr<Transport> transport, Options options, Loop& loop)
        : contexts_(loop.contexts()),
          loop_(loop),
          options_(std::move(options)),
          transport_(std::move(transport)),
          strand_(transport_->socket().get_executor()),
          stream_(transport_, [this] { restart_silence(); }) {
        stream_.read_message_max(options_.message_limit);
        stream_.auto_fragment(false);
        stream_.write_buffer_bytes(kWritePiece);
        stream_.control_callback([this](websocket::frame_type type, boost::beast::string_view) {
            if (type == websocket::frame_type::close) begin_end({Cause::closed_by_peer, stream_.reason().code});
        });
    }

    asio::awaitable<ErrorCode> accept(std::string_view key, std::string_view first_bytes) {
        // Even this short answer has to wait when the caller has left earlier ones unread.
        const auto give_up = [this] { transport_->close(); };
        Alarm alarm(strand_, give_up, loop_.stop_token(), give_up);
        alarm.set(Clock::now() + kHandshakeTime);
        // The server has read and checked the request, but Beast opens a stream only by a request that it reads itself.
        const auto request = fmt::format(
            "GET / HTTP/1.1\r\nHost: x\r\nConnection: upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13\r\n"
            "Sec-WebSocket-Key: {}\r\n\r\n",
            key);
        stream_.next_layer().read_first(first_bytes);
        stream_.set_option(
            websocket::stream_base::decorator([](websocket::response_type& answer) { answer.set("Server", "tavro"); }));
        const auto bytes = asio::buffer(request);
        const auto [error] = co_await stream_.async_accept(bytes, kAsTuple);
        co_return error;
    }

    asio::awaitable<ErrorCode> call(const Handshake& handshake, websocket::response_type& answer) {
        is_caller_ = true;
        stream_.set_option(
            websocket::stream_base::decorator([headers = handshake.headers](websocket::request_type& request) {
                for (const auto& [name, value] : headers) request.insert(name, value);
            }));
        const auto [error] = co_await stream_.async_handshake(answer, handshake.host, handshake.target, kAsTuple);
        co_return error;
    }

    // From the handshake's end to the socket's.
    asio::awaitable<void> carry() {
        stream_.next_layer().end_handshake();
        alarm_.emplace(
            strand_, [this] { cut(Cause::silence); }, loop_.stop_token(), [this] { on_stop(); });
        const std::function<void()> opened = [this] { options_.on_open(shared_from_this()); };
        if (options_.on_open) co_await run_handler(opened);
        for (bool open = true; open;) open = co_await receive();
        co_await report_end();
        co_await drain(transport_->socket());
        transport_->close();
        alarm_.reset();
    }

    bool send(std::string text) override {
        std::lock_guard lock(mutex_);
        if (!can_send()) return false;
        if (!unsent_.empty()) waiting_bytes_ += text.size();
        if (waiting_bytes_ > options_.queue_limit) {
            set_end({Cause::not_read});
            asio::post(strand_, [self = shared_from_this()] { self->transport_->close(); });
            return false;
        }
        unsent_.push_back(std::move(text));
        start_writing();
        return true;
    }

    bool wait_for_room(std::size_t messages, const std::stop_token& cancel) override {
        std::unique_lock lock(mutex_);
        return changed_.wait(lock, cancel, [&] { return !can_send() || unsent_.size() < messages; }) && can_send();
    }

    void close(int code) override { close_for({Cause::closed_here, code}); }

    std::optional<End> wait_for_end(const std::stop_token& cancel) override {
        std::unique_lock lock(mutex_);
        return changed_.wait(lock, cancel, [&] { return reported_; }) ? end_ : std::nullopt;
    }

  private:
    // False when nothing more can be read.
    asio::awaitable<bool> receive() {
        boost::beast::flat_buffer message;
        restart_silence();
        const auto [error, size] = co_await stream_.async_read(message, kAsTuple);
        if (error) {
            begin_end(error == websocket::error::message_too_big ? End{Cause::too_large, kTooLargeCode}
                                                                 : End{Cause::broken});
            co_return false;
        }
        if (!stream_.got_text() || !options_.on_text || ending()) co_return true;
        const std::function<void()> deliver = [&] {
            options_.on_text(*this, std::string(static_cast<const char*>(message.data().data()), message.size()));
        };
        co_await run_handler(deliver);
        co_return true;
    }

    asio::awaitable<void> run_handler(const std::function<void()>& handler) {
        // Nothing is read while a handler runs, so the peer cannot be called silent.
        if (cut_at_ == kNever) alarm_->set(kNever);
        bool succeeded = false;
        const std::function<void()> run = [&] { succeeded = survives(handler); };
        co_await loop_.on_pool(run);
        if (!succeeded) close(kInternalError);
    }

    asio::awaitable<void> report_end() {
        const std::function<void()> report = [this] {
            // The end never changes once it is set, so it can be read without the lock.
            if (options_.on_end) survives([this] { options_.on_end(*end_); });
            // The handlers may hold the socket, which would then never be freed.
            options_.on_open = nullptr;
            options_.on_text = nullptr;
            options_.on_end = nullptr;
            std::lock_guard lock(mutex_);
            reported_ = true;
            changed_.notify_all();
        };
        const bool ran = co_await loop_.on_pool(report);
        if (!ran) report();
    }

    static bool survives(const std::function<void()>& handler) {
        const auto run = [&] {
            handler();
            return true;
        };
        return guarded(run).has_value();
    }

    // Under the mutex. Until the end is set the reading coroutine keeps the loop running, so the writer will run too.
    void start_writing() {
        if (std::exchange(writing_, true)) return;
        // Posted, because a coroutine that is spawned on its own strand would start at once and take the mutex.
        asio::post(strand_, [self = shared_from_this()] { Loop::spawn(self->strand_, write(self)); });
    }

    static asio::awaitable<void> write(std::shared_ptr<Session> self) {
        for (bool more = true; more;) more = co_await self->write_next();
    }

    asio::awaitable<bool> write_next() {
        const auto [text, close_code] = next_to_send();
        if (close_code && stream_.is_open()) {
            stream_.next_layer().write_close_frame(close_frame(close_code, is_caller_),
                                                   [self = shared_from_this()](ErrorCode, std::size_t) {});
        }
        if (!text) co_return false;
        const auto bytes = asio::buffer(*text);
        const auto [error, size] = co_await stream_.async_write(bytes, kAsTuple);
        std::lock_guard lock(mutex_);
        if (error) {
            // The reader sets the end, after whatever the peer sent before it went. Senders must not wait for that,
            // because nothing is read while one of them is a handler.
            write_failed_ = true;
            changed_.notify_all();
            co_return false;
        }
        unsent_.pop_front();
        if (!unsent_.empty()) waiting_bytes_ -= unsent_.front().size();
        changed_.notify_all();
        co_return true;
    }

    // The next text, or else the code to close with. With neither, the writer must end.
    std::pair<const std::string*, int> next_to_send() {
        std::lock_guard lock(mutex_);
        if (!unsent_.empty()) return {&unsent_.front(), 0};
        writing_ = false;
        return {nullptr, std::exchange(close_code_, 0)};
    }

    // From any thread.
    void close_for(End end) {
        std::lock_guard lock(mutex_);
        if (end_) return;
        set_end(end);
        close_code_ = end.code;
        asio::post(strand_, [self = shared_from_this()] { self->cut_within(kCloseTime); });
        start_writing();
    }

    void on_stop() {
        close_for({Cause::stopped, kGoingAway});
        cut_within(loop_.stop_grace());
    }

    // Of several causes the first counts.
    void begin_end(End end) {
        cut_within(kCloseTime);
        std::lock_guard lock(mutex_);
        if (!end_) set_end(end);
    }

    // Under the mutex.
    void set_end(End end) {
        end_ = end;
        changed_.notify_all();
    }

    // Under the mutex.
    bool can_send() const { return !end_ && !write_failed_; }

    bool ending() {
        std::lock_guard lock(mutex_);
        return end_.has_value();
    }

    void cut(Cause cause) {
        transport_->close();
        begin_end({cause});
    }

    void cut_within(std::chrono::milliseconds time) {
        cut_at_ = std::min(cut_at_, Clock::now() + time);
        if (alarm_ && transport_->socket().is_open()) alarm_->set(cut_at_);
    }

    void restart_silence() {
        if (alarm_ && cut_at_ == kNever) alarm_->set(deadline_after(options_.silence_limit));
    }

    // A holder may keep the session longer than the loop lives. The loop is used only before the end.
    const std::shared_ptr<Loop::Contexts> contexts_;
    Loop& loop_;
    Options options_;
    const std::shared_ptr<Transport> transport_;
    const Strand strand_;
    websocket::stream<FrameStream, false> stream_;
    bool is_caller_ = false;
    std::optional<Alarm> alarm_;
    Deadline cut_at_ = kNever;  // set once the socket is closing

    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::deque<std::string> unsent_;  // the first is being sent
    std::size_t waiting_bytes_ = 0;   // of all but the first
    bool writing_ = false;
    bool write_failed_ = false;
    int close_code_ = 0;  // to be sent after the texts
    std::optional<End> end_;
    bool reported_ = false;
};

std::optional<Response> head_of(const websocket::response_type& answer, const ErrorCode& error) {
    if (error.category() != make_error_code(websocket::error::upgrade_declined).category()) return std::nullopt;
    Response head{.status = static_cast<int>(answer.result_int())};
    for (const auto& field : answer) head.headers.add(field.name_string(), field.value());
    return head;
}

}  // namespace

void Transport::begin(std::function<void(ErrorCode)> done) {
    asio::post(socket_.get_executor(), [done = std::move(done)] { done({}); });
}

void Transport::read_some(asio::mutable_buffer into, Completion done) {
    socket_.async_read_some(into, std::move(done));
}

void Transport::write(const Buffers& from, Completion done) { asio::async_write(socket_, from, std::move(done)); }

void Transport::close() {
    ErrorCode ignored;
    socket_.close(ignored);
}

asio::awaitable<void> serve_websocket(Socket socket, std::string_view first_bytes, std::string key,
                                      WebSocket::Options options, Loop& loop) {
    const auto session =
        std::make_shared<Session>(std::make_shared<Transport>(std::move(socket)), std::move(options), loop);
    const auto error = co_await session->accept(key, first_bytes);
    if (!error) co_await session->carry();
}

asio::awaitable<void> call_websocket(std::shared_ptr<Transport> transport, const Handshake& handshake,
                                     WebSocket::Options options, Loop& loop) {
    const auto session = std::make_shared<Session>(std::move(transport), std::move(options), loop);
    websocket::response_type answer;
    const auto error = co_await session->call(handshake, answer);
    handshake.on_outcome(error ? nullptr : session, error, head_of(answer, error));
    if (!error) co_await session->carry();
}

}  // namespace tavro::net
