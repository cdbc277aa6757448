/*
 * Serves one connection from its first request to its end, as a coroutine. Connection repeats
 * exchanges over one Wire, and each Exchange has its own parser: it reads the head, asks the
 * planner what to do, reads the body if the plan wants one and runs the handler. Each of these
 * steps can end the request early, with an answer or with none. Handlers run on the pool unless
 * the plan says in place. The answer's framing then decides whether the connection takes another
 * request or closes; an upgrade hands the socket over instead.
 */
#include "net/internal/connection.h"

#include "base/text.h"
#include "net/internal/messages.h"
#include "net/internal/wire.h"

namespace tavro::net {

namespace {

// Heads up to this size are not counted against `large_heads`; of a larger one, only the excess
// is.
constexpr std::size_t kUsualHead = 8 * 1024;
// What is held in memory of a body that is kept elsewhere.
constexpr std::size_t kMostHeld = 256 * 1024;
constexpr const char* kNoMemory = "too many requests are being received";

// Ends a request before its handler. Without an answer, the peer is gone or silent and nobody waits for one.
struct Interruption {
    std::optional<Response> answer;
};
using Interrupted = std::optional<Interruption>;

// One request, from its first byte to its answer.
class Exchange {
  public:
    Exchange(Wire& wire, Service& service) : wire_(wire), service_(service), parser_(service.options.head_limit) {}

    // Absent when nobody waits for an answer.
    asio::awaitable<std::optional<Response>> answer() {
        auto interrupted = co_await receive_head();
        if (!interrupted) interrupted = co_await decide();
        // With a limit of 0 the handler runs without waiting for a body.
        if (!interrupted && plan_.body_limit > 0) interrupted = co_await receive_body();
        std::optional<Response> response;
        if (interrupted) {
            response = std::move(interrupted->answer);
        } else {
            response = co_await run_handler(plan_.handle);
        }
        // Must come after the handler, which belongs to the plan that is cleared here.
        if (has_kept_) co_await forget_body();
        co_return response;
    }

    RequestParser& parser() { return parser_; }

  private:
    asio::awaitable<Interrupted> receive_head() {
        // One deadline for the whole head: bytes that trickle in do not extend it, whereas the
        // body's Pace is told of each advance.
        const auto deadline = Clock::now() + service_.options.idle_timeout;
        while (true) {
            // Parsing comes before reading, since the bytes left over from the previous request
            // may already hold a whole head.
            wire_.consume(parser_.take(wire_.unread()));
            if (parser_.fault()) co_return refusal(*parser_.fault());
            // Unread bytes count only while the head is incomplete; afterwards they belong to what
            // follows it. With 6000 bytes parsed and 4000 unread, 10000 - 8192 = 1808 bytes must
            // be granted.
            const auto size = parser_.head_bytes() + (parser_.has_head() ? 0 : wire_.unread().size());
            if (size > kUsualHead && !holds(head_share_, service_.large_heads, size - kUsualHead))
                co_return refusal(RequestParser::Fault::head_too_large);
            if (parser_.has_head()) co_return std::nullopt;
            const auto arrival = co_await wire_.read(deadline);
            if (arrival != Wire::Arrival::bytes) co_return broken_off(arrival);
        }
    }

    asio::awaitable<Interrupted> decide() {
        // Runs right here and not on the pool, so a planner that blocks would hold up the event
        // loop.
        auto plan = guarded([&] { return service_.planner(request_); });
        if (!plan) co_return Interruption{status_only(500)};
        plan_ = std::move(*plan);
        if (plan_.body_limit > 0) parser_.limit_body(plan_.body_limit);
        // Looked at again because the limit has just been set: a body the parser already finds too
        // large is refused before `refuse` runs.
        if (parser_.fault()) co_return refusal(*parser_.fault());
        if (!plan_.refuse) co_return std::nullopt;

        // The 503 stands if the pool never runs `ask`. Once it runs, an empty result lets the
        // request go on, and a failure becomes 500.
        std::optional<Response> refused = status_only(503);
        const std::function<void()> ask = [&] {
            refused = guarded([&] { return plan_.refuse(request_); }).value_or(status_only(500));
        };
        co_await service_.loop.on_pool(ask, plan_.shares);
        if (refused) co_return Interruption{std::move(refused)};
        co_return std::nullopt;
    }

    asio::awaitable<Interrupted> receive_body() {
        // Asks for room for the whole announced length before the peer is invited to send it. The
        // loop below then resizes the share to what is really held.
        if (plan_.memory && !holds(body_share_, *plan_.memory, parser_.announced_length()))
            co_return co_await not_kept(kNoMemory);
        Pace pace(service_.options.idle_timeout);
        if (waits_for_invitation()) {
            const bool invited = co_await wire_.write("HTTP/1.1 100 Continue\r\n\r\n", "", pace);
            if (!invited) co_return Interruption();
        }
        while (true) {
            const auto used = parser_.take(wire_.unread());
            wire_.consume(used);
            pace.moved(used);
            if (parser_.fault()) co_return refusal(*parser_.fault());
            // Once the body is complete, unread bytes belong to the next request and are not
            // counted here.
            const auto held = request_.body.size() + (parser_.done() ? 0 : wire_.unread().size());
            if (plan_.memory && !holds(body_share_, *plan_.memory, held)) co_return co_await not_kept(kNoMemory);
            // Checked before `keep`, so the last piece is not handed over: it stays in
            // `request_.body` for the handler.
            if (parser_.done()) co_return std::nullopt;
            if (plan_.keep && request_.body.size() >= kMostHeld) {
                const auto failure = co_await keep_piece();
                if (failure) co_return co_await not_kept(*failure);
            }
            const auto arrival = co_await wire_.read(pace.deadline());
            if (arrival != Wire::Arrival::bytes) co_return broken_off(arrival);
        }
    }

    // Peers that nobody knows yet are one owner.
    static bool holds(std::optional<HeldShare>& share, MemoryShares& memory, std::size_t bytes) {
        // One share is resized from call to call, so `bytes` is the new total and not an addition.
        if (!share) share.emplace(memory, "");
        return share->resize(static_cast<std::int64_t>(bytes));
    }

    bool waits_for_invitation() const {
        // A peer that has already sent some of the body is not waiting, and HTTP/1.0 knows no 100
        // Continue.
        return !parser_.done() && !parser_.is_http_1_0() && wire_.unread().empty() &&
               ascii_iequals(request_.headers.find("expect").value_or(""), "100-continue");
    }

    // Gives the reason of a failure.
    asio::awaitable<std::optional<std::string>> keep_piece() {
        // Set before the attempt, so that whatever a failing `keep` leaves behind is also freed on
        // the pool.
        has_kept_ = true;
        // Cleared only after `keep` has returned, so a task that never ran counts as a failure.
        std::optional<std::string> failure = "the server is stopping";
        const std::function<void()> keep = [&] {
            try {
                plan_.keep(request_.body);
                // The room goes too: the peer may take hours to send the rest.
                std::string().swap(request_.body);
                failure.reset();
            } catch (const std::exception& error) {
                failure = error.what();
            }
        };
        co_await service_.loop.on_pool(keep, plan_.shares);
        co_return failure;
    }

    // What `keep` has made takes a while to free, and goes with the plan.
    asio::awaitable<void> forget_body() {
        const std::function<void()> forget = [&] { plan_ = {}; };
        co_await service_.loop.on_pool(forget);
    }

    asio::awaitable<Interrupted> not_kept(std::string_view why) {
        const std::string reason(why);
        // The body goes before its share, so the share never stands for less than is held. Both go
        // before the handler runs, which sees the request without its body.
        std::string().swap(request_.body);
        body_share_.reset();
        if (!plan_.body_not_kept) {
            spdlog::warn("a request's body was not taken: {}", reason);
            co_return Interruption{status_only(503)};
        }
        const Handler handler = [&](const Request& head) { return plan_.body_not_kept(head, reason); };
        auto response = co_await run_handler(handler);
        co_return Interruption{std::move(response)};
    }

    using Handler = std::function<Response(const Request&)>;

    asio::awaitable<Response> run_handler(const Handler& handler) {
        auto response = status_only(503);
        const std::function<void()> run = [&] {
            response = guarded([&] { return handler(request_); }).value_or(status_only(500));
        };
        // An in-place handler runs on the event loop, so it must not block, and it gets no
        // `abandoned` signal.
        if (plan_.in_place) {
            run();
        } else {
            // The token has to be in the request before the handler starts. The watch also covers
            // finish(), and ends before the answer is written.
            const auto abandoned = std::make_shared<CancelFlag>();
            request_.abandoned = abandoned->token();
            wire_.watch_end(abandoned);
            co_await service_.loop.on_pool(run, plan_.shares);
            if (response.later) co_await finish(response);
            wire_.stop_watching();
        }
        co_return response;
    }

    asio::awaitable<void> finish(Response& response) {
        // Takes `later` out and leaves a 503 in its place, which stands if the pool never runs the
        // task.
        auto later = std::exchange(response, status_only(503)).later;
        // Copied, because the task drops `later` while on_pool() may still be using the shares.
        const auto shares = later->shares;
        const std::function<void()> run = [&] {
            response = guarded(later->answer).value_or(status_only(500));
            // What it holds may be large, so it goes here and not on the event loop.
            later.reset();
        };
        co_await service_.loop.on_pool(run, shares);
    }

    static Interruption refusal(RequestParser::Fault fault) { return {answer_to(fault)}; }

    // A peer that only ended its sending can still be told that its message was not whole.
    static Interruption broken_off(Wire::Arrival arrival) {
        return arrival == Wire::Arrival::end ? refusal(RequestParser::Fault::malformed) : Interruption();
    }

    Wire& wire_;
    Service& service_;
    RequestParser parser_;
    // Refers into `parser_`, which must therefore be declared first. It fills up as the parser
    // takes bytes.
    Request& request_ = parser_.request();
    Plan plan_;
    // Held until the Exchange ends, which is after the answer is written; not_kept() gives the
    // body's share back sooner.
    std::optional<HeldShare> head_share_, body_share_;
    bool has_kept_ = false;
};

class Connection {
  public:
    Connection(Socket socket, Service& service) : wire_(std::move(socket), service.loop), service_(service) {}

    asio::awaitable<void> serve() {
        auto next = Next::request;
        while (next == Next::request) next = co_await exchange();
        if (next == Next::linger) co_await wire_.linger();
        if (next == Next::upgrade) {
            // The peer may already have sent bytes of the new protocol behind its request. They
            // are copied before the wire gives up its socket.
            const std::string first_bytes(wire_.unread());
            auto upgraded = std::exchange(upgrade_, {})->carry(wire_.release(), first_bytes, service_.loop);
            co_await std::move(upgraded);
        }
    }

  private:
    enum class Next { request, linger, close, upgrade };

    asio::awaitable<Next> exchange() {
        // Bytes left from the last read are the start of the next request, so there is nothing to
        // wait for.
        if (wire_.unread().empty()) {
            const auto arrival = co_await wire_.read_when_idle(Clock::now() + service_.options.idle_timeout);
            if (arrival != Wire::Arrival::bytes) co_return Next::close;
        }
        Exchange exchange(wire_, service_);
        auto response = co_await exchange.answer();
        if (!response) co_return Next::close;
        auto& request = exchange.parser();
        if (response->upgrade && request.done() && !request.is_http_1_0()) {
            upgrade_ = std::move(response->upgrade);
            co_return Next::upgrade;
        }
        // An upgrade for HTTP/1.0, or for a request that was not read to its end, is answered with
        // 426 instead.
        if (response->upgrade)
            response = plain_text(426, "WebSocket request couldn't be upgraded since no upgrade state was present");
        co_return co_await send(*response, request);
    }

    asio::awaitable<Next> send(Response& response, RequestParser& request) {
        auto framing = framing_of(response, request, !service_.loop.stopping());
        // The head is built before anything is written, so one that cannot be built can still be
        // replaced by a 500.
        auto head = guarded([&] { return head_text(response, framing); });
        if (!head) {
            response = status_only(500);
            // Keeps the first decision about closing, even if the loop has begun to stop since.
            framing = framing_of(response, request, !framing.closes);
            head = head_text(response, framing);
        }
        wire_.begin_answer();
        Pace pace(service_.options.idle_timeout);
        const std::string_view body = framing.with_body ? response.body : std::string_view();
        const bool sent = co_await wire_.write(*head, body, pace);
        if (!sent) co_return Next::close;
        if (!framing.closes) co_return Next::request;
        // Closing a TCP socket while input is unread can reset the connection and cost the peer
        // the answer. So the connection lingers unless the request was read whole and nothing
        // follows it.
        const bool peer_is_done = request.done() && !request.fault() && wire_.unread().empty();
        co_return peer_is_done ? Next::close : Next::linger;
    }

    Wire wire_;
    Service& service_;
    std::shared_ptr<const Upgrade> upgrade_;
};

}  // namespace

// The socket is taken by value because the coroutine starts only when awaited. `service` is a
// reference and must outlive the connection.
asio::awaitable<void> serve_connection(Socket socket, Service& service) {
    Connection connection(std::move(socket), service);
    co_await connection.serve();
}

}  // namespace tavro::net
