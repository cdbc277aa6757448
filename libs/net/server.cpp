#include "net/server.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <array>
#include <atomic>
#include <boost/asio.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>
#include <condition_variable>
#include <mutex>
#include <unordered_set>
#include <vector>

#include "base/error.h"
#include "base/text.h"
#include "base/thread.h"

namespace tavro::net {

namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace http = boost::beast::http;
using tcp = asio::ip::tcp;
using Clock = std::chrono::steady_clock;
using ErrorCode = boost::system::error_code;
using Strand = asio::strand<asio::io_context::executor_type>;
using Socket = asio::basic_stream_socket<tcp, Strand>;
using Stream = beast::basic_stream<tcp, Strand>;

constexpr std::size_t kHeadLimit = 64 * 1024;
// A whole head and a bit: it also bounds the size line and the trailers of a chunked body.
constexpr std::size_t kBufferLimit = kHeadLimit + 32 * 1024;
constexpr std::size_t kHeadRead = 2 * 1024;
constexpr std::size_t kBodyRead = 64 * 1024;
constexpr auto kLingerTime = std::chrono::seconds(5);
constexpr auto kAcceptPause = std::chrono::milliseconds(100);

// Awaited operations give their error code instead of throwing it.
constexpr auto kAsTuple = asio::as_tuple(asio::use_awaitable);

// How long a peer may take: silent for `idle` at most and, on the whole, never slower than 500 bytes a second. Without
// the second rule one byte now and then would hold a connection for ever.
class Pace {
  public:
    explicit Pace(std::chrono::milliseconds idle) : idle_(idle), end_(Clock::now() + idle) {}
    void moved(std::size_t bytes) { end_ += bytes * std::chrono::milliseconds(2); }
    Clock::time_point deadline() const { return std::min(Clock::now() + idle_, end_); }

  private:
    std::chrono::milliseconds idle_;
    Clock::time_point end_;
};

// A body that grows with what has arrived. Beast's string_body reserves whatever length a peer announces.
struct ArrivingBody {
    using value_type = std::string;

    class reader {
      public:
        template <bool is_request, class Fields>
        reader(http::header<is_request, Fields>&, std::string& body) : body_(body) {}

        void init(const boost::optional<std::uint64_t>& announced, ErrorCode& error) {
            announced_ = announced.value_or(0);
            error = {};
        }

        template <class Buffers>
        std::size_t put(const Buffers& buffers, ErrorCode& error) {
            const auto before = body_.size();
            for (const asio::const_buffer part : beast::buffers_range_ref(buffers)) {
                const auto needed = body_.size() + part.size();
                // The last step up is exact: a body of 1 GiB must not take two.
                if (needed > body_.capacity() && needed <= announced_ && announced_ < 2 * needed)
                    body_.reserve(announced_);
                body_.append(static_cast<const char*>(part.data()), part.size());
            }
            error = {};
            return body_.size() - before;
        }

        void finish(ErrorCode& error) { error = {}; }

      private:
        std::string& body_;
        std::uint64_t announced_ = 0;
    };
};

using Parser = http::request_parser<ArrivingBody>;

Response status_only(int status) {
    Response response;
    response.status = status;
    return response;
}

Response body_too_large() {
    Response response;
    response.status = 413;
    response.headers.add("content-type", "text/plain; charset=utf-8");
    response.body = "Failed to buffer the request body: length limit exceeded";
    return response;
}

// Absent when the peer is gone or silent: then nobody waits for an answer.
std::optional<Response> refusal(const ErrorCode& error) {
    if (error == http::error::body_limit) return body_too_large();
    if (error == http::error::header_limit) return status_only(431);
    if (error == http::error::end_of_stream) return std::nullopt;
    if (error.category() == make_error_code(http::error::bad_method).category()) return status_only(400);
    return std::nullopt;
}

// "http://host/path" is a valid target too: peers that take this server for a proxy send it.
std::string_view without_origin(std::string_view target) {
    if (!target.starts_with("http://") && !target.starts_with("https://")) return target;
    const auto path = target.find('/', target.find("://") + 3);
    return path == target.npos ? "/" : target.substr(path);
}

Request head_of(const Parser::value_type& message) {
    Request request;
    request.method = message.method_string();
    const auto target = without_origin({message.target().data(), message.target().size()});
    const auto question = std::min(target.find('?'), target.size());
    request.path = target.substr(0, question);
    request.query = target.substr(std::min(question + 1, target.size()));
    for (const auto& field : message) request.headers.add(field.name_string(), field.value());
    return request;
}

bool has_body(int status) { return status != 204 && status != 304; }

bool breaks_line(std::string_view text) { return text.find_first_of(std::string_view("\r\n\0", 3)) != text.npos; }

// The headers that say how the message is framed belong to the server.
bool frames_message(std::string_view name) {
    return ascii_iequals(name, "content-length") || ascii_iequals(name, "connection") ||
           ascii_iequals(name, "transfer-encoding");
}

std::string head_text(const Response& response, std::string_view connection, bool chunked) {
    if (response.status == Response::kNoHead) return "";
    const auto reason = http::obsolete_reason(static_cast<http::status>(response.status));
    auto text = fmt::format("HTTP/1.1 {} {}\r\n", response.status, std::string_view(reason.data(), reason.size()));
    const auto out = std::back_inserter(text);
    for (const auto& [name, value] : response.headers) {
        if (breaks_line(name) || breaks_line(value)) throw Error(fmt::format("header '{}' has a line break", name));
        if (!frames_message(name)) fmt::format_to(out, "{}: {}\r\n", name, value);
    }
    if (chunked) text += "transfer-encoding: chunked\r\n";
    if (has_body(response.status) && !response.next_piece)
        fmt::format_to(out, "content-length: {}\r\n", response.body.size());
    if (!connection.empty()) fmt::format_to(out, "connection: {}\r\n", connection);
    text += "\r\n";
    return text;
}

// The planner or a handler; its exceptions end here.
template <class Work>
auto guarded(const Work& work) -> std::optional<decltype(work())> {
    try {
        return work();
    } catch (const std::exception& error) {
        spdlog::error("a request failed: {}", error.what());
    } catch (...) {
        spdlog::error("a request failed");
    }
    return std::nullopt;
}

Response handled(const Plan& plan, const Request& request) {
    return guarded([&] { return plan.handle(request); }).value_or(status_only(500));
}

class Connection;

// What all connections share.
struct Service {
    Service(Server::Options options, BlockingPool& pool, Server::Planner planner)
        : options(std::move(options)), pool(pool), planner(std::move(planner)) {}

    const Server::Options options;
    BlockingPool& pool;
    const Server::Planner planner;
    const std::shared_ptr<asio::io_context> loop = std::make_shared<asio::io_context>();

    std::atomic<bool> stopping = false;
    std::atomic<std::uint64_t> accepted = 0;
    std::mutex mutex;
    std::condition_variable none_left;
    std::unordered_set<Connection*> connections;
};

// Wakes the waiting coroutine when the job that owns it is gone: run, or dropped by a pool that stops (no answer).
template <class Result, class Handler>
class PoolJob {
  public:
    PoolJob(Handler handler, std::shared_ptr<asio::io_context> loop)
        : loop_(std::move(loop)), handler_(std::move(handler)) {}
    PoolJob(const PoolJob&) = delete;
    PoolJob& operator=(const PoolJob&) = delete;
    ~PoolJob() {
        const auto executor = asio::get_associated_executor(handler_);
        asio::post(executor, [handler = std::move(handler_), answer = std::move(answer)]() mutable {
            std::move(handler)(std::move(answer));
        });
    }

    std::optional<Result> answer;

  private:
    // The woken coroutine may be the last one that a stopping server waits for, while this thread still posts.
    std::shared_ptr<asio::io_context> loop_;
    Handler handler_;
};

template <class Result, class Work>
asio::awaitable<std::optional<Result>> on_pool(Service& service, const Work& work) {
    const auto start = [&](auto handler) {
        auto job = std::make_shared<PoolJob<Result, decltype(handler)>>(std::move(handler), service.loop);
        service.pool.post([job = std::move(job), &work] { job->answer = guarded(work); });
    };
    co_return co_await asio::async_initiate<const asio::use_awaitable_t<>, void(std::optional<Result>)>(
        start, asio::use_awaitable);
}

// One peer's connection: a coroutine that answers one request after the other. Everything runs on its strand.
class Connection : public std::enable_shared_from_this<Connection> {
  public:
    enum class Phase { kWaiting, kReceiving, kAnswering };

    Connection(Socket socket, Service& service) : stream_(std::move(socket)), service_(service) {
        std::lock_guard lock(service_.mutex);
        service_.connections.insert(this);
    }

    ~Connection() {
        std::lock_guard lock(service_.mutex);
        service_.connections.erase(this);
        if (service_.connections.empty()) service_.none_left.notify_all();
    }

    static void start(Socket socket, Service& service) {
        const auto connection = std::make_shared<Connection>(std::move(socket), service);
        asio::co_spawn(connection->stream_.get_executor(), serve(connection), asio::detached);
    }

    // Ends the connection if it has not got beyond that phase. From any thread, under the service's lock.
    void end_in(Phase last) {
        // Absent while another thread destroys it.
        auto self = weak_from_this().lock();
        if (!self) return;
        // Moved, never copied: the last owner needs the lock to end.
        asio::post(stream_.get_executor(), [self = std::move(self), last] {
            if (self->phase_ <= last) self->stream_.cancel();
        });
    }

  private:
    static asio::awaitable<void> serve(std::shared_ptr<Connection> self) {
        // Each wait is a statement of its own: GCC 12 miscompiles co_await behind && and ||.
        while (!self->service_.stopping) {
            const bool came = co_await self->request_comes();
            if (!came) break;
            const bool goes_on = co_await self->exchange();
            if (!goes_on) break;
        }
    }

    asio::awaitable<bool> request_comes() {
        if (buffer_.size() > 0) co_return true;
        phase_ = Phase::kWaiting;
        // A body may have left it large, and a connection may be idle for long.
        if (buffer_.capacity() > 2 * kHeadRead) buffer_.shrink_to_fit();
        stream_.expires_after(service_.options.idle_timeout);
        const auto [error, count] = co_await stream_.async_read_some(buffer_.prepare(kHeadRead), kAsTuple);
        buffer_.commit(count);
        co_return !error;
    }

    // False when the connection must end.
    asio::awaitable<bool> exchange() {
        phase_ = Phase::kReceiving;
        Parser parser;
        parser.header_limit(kHeadLimit);
        parser.body_limit(boost::none);
        stream_.expires_after(service_.options.idle_timeout);
        const auto [error, count] = co_await http::async_read_header(stream_, buffer_, parser, kAsTuple);
        if (error) co_return co_await refuse(refusal(error));

        Request request = head_of(parser.get());
        request.connection = number_;
        takes_chunks_ = parser.get().version() >= 11;
        // Some other coding: nobody can tell where this message ends.
        if (request.headers.find("transfer-encoding") && !parser.chunked()) co_return co_await refuse(status_only(400));
        const auto plan = guarded([&] { return service_.planner(request); });
        if (!plan) co_return co_await refuse(status_only(500));

        if (plan->body_limit > 0) {
            if (parser.content_length().value_or(0) > plan->body_limit) co_return co_await refuse(body_too_large());
            if (const auto failure = co_await receive_body(parser, request, plan->body_limit))
                co_return co_await refuse(refusal(failure));
            request.body = std::move(parser.get().body());
        }

        phase_ = Phase::kAnswering;
        std::optional<Response> response;
        if (plan->in_place) {
            response = handled(*plan, request);
        } else {
            const auto work = [&] { return handled(*plan, request); };
            response = co_await on_pool<Response>(service_, work);
        }
        if (!response) response = status_only(503);
        if (!parser.is_done()) co_return co_await refuse(std::move(response), request.method == "HEAD");
        const bool ends_by_closing = response->status == Response::kNoHead || (response->next_piece && !takes_chunks_);
        const bool keep = parser.keep_alive() && !service_.stopping && !ends_by_closing;
        const auto connection = !keep ? "close" : parser.get().version() < 11 ? "keep-alive" : "";
        const bool sent = co_await send(std::move(*response), connection, request.method == "HEAD");
        if (!sent) co_return false;
        co_return keep;
    }

    asio::awaitable<ErrorCode> receive_body(Parser& parser, const Request& head, std::size_t limit) {
        if (parser.is_done()) co_return ErrorCode();
        parser.body_limit(limit);
        parser.eager(true);
        Pace pace(service_.options.idle_timeout);
        const auto expect = head.headers.find("expect");
        if (expect && ascii_iequals(*expect, "100-continue") && buffer_.size() == 0) {
            stream_.expires_at(pace.deadline());
            const auto [error, count] = co_await asio::async_write(
                stream_, asio::buffer(std::string_view("HTTP/1.1 100 Continue\r\n\r\n")), kAsTuple);
            if (error) co_return error;
        }
        buffer_.reserve(kBodyRead);
        while (!parser.is_done()) {
            stream_.expires_at(pace.deadline());
            const auto [error, count] = co_await http::async_read_some(stream_, buffer_, parser, kAsTuple);
            if (error) co_return error;
            pace.moved(count);
        }
        co_return ErrorCode();
    }

    asio::awaitable<bool> send(Response response, std::string_view connection, bool head_only) {
        const bool chunked = response.next_piece && takes_chunks_ && response.status != Response::kNoHead;
        auto head = guarded([&] { return head_text(response, connection, chunked); });
        if (!head) {
            response = status_only(500);
            head = head_text(response, connection, false);
        }
        const std::string_view body = head_only || !has_body(response.status) ? std::string_view() : response.body;
        if (!response.next_piece || head_only) co_return co_await write(*head, body);
        bool sent = co_await write(*head, "");
        std::string piece = std::move(response.body);
        while (sent) {
            if (chunked && !piece.empty()) piece = fmt::format("{:x}\r\n{}\r\n", piece.size(), piece);
            sent = co_await write(piece, "");
            if (!sent) break;
            auto next = co_await on_pool<std::optional<std::string>>(service_, response.next_piece);
            if (!next) break;
            if (!*next) co_return co_await write(chunked ? "0\r\n\r\n" : "", "");
            piece = std::move(**next);
        }
        co_return false;
    }

    asio::awaitable<bool> write(std::string_view head, std::string_view body) {
        const std::array<asio::const_buffer, 2> parts = {asio::buffer(head), asio::buffer(body)};
        beast::buffers_suffix rest(parts);
        Pace pace(service_.options.idle_timeout);
        for (auto left = head.size() + body.size(); left > 0;) {
            stream_.expires_at(pace.deadline());
            const auto [error, count] = co_await stream_.async_write_some(rest, kAsTuple);
            if (error) co_return false;
            rest.consume(count);
            left -= count;
            pace.moved(count);
        }
        co_return true;
    }

    // Answers and ends the connection. What the peer still sends is read for a moment and thrown away: closing with
    // unread bytes would reset the connection, and the answer could be lost with it.
    asio::awaitable<bool> refuse(std::optional<Response> response, bool head_only = false) {
        if (!response) co_return false;
        const bool sent = co_await send(std::move(*response), "close", head_only);
        if (!sent) co_return false;
        ErrorCode error;
        stream_.socket().shutdown(tcp::socket::shutdown_send, error);
        buffer_.clear();
        stream_.expires_after(kLingerTime);
        while (!error)
            std::tie(error, std::ignore) = co_await stream_.async_read_some(buffer_.prepare(kBodyRead), kAsTuple);
        co_return false;
    }

    Stream stream_;
    Service& service_;
    beast::flat_buffer buffer_{kBufferLimit};
    Phase phase_ = Phase::kWaiting;
    const std::uint64_t number_ = ++service_.accepted;
    bool takes_chunks_ = false;
};

}  // namespace

class Server::Impl {
  public:
    Impl(Options options, BlockingPool& pool, Planner planner)
        : service_(std::move(options), pool, std::move(planner)), acceptor_(asio::make_strand(loop_)) {
        listen();
        asio::co_spawn(acceptor_.get_executor(), accept(), asio::detached);
        for (int i = 0; i < service_.options.threads; ++i) threads_.emplace_back([this] { run(); });
    }

    ~Impl() { stop(); }

    int port() const { return port_; }
    std::uint64_t accepted() const { return service_.accepted; }

    void stop() {
        std::call_once(stopped_, [this] {
            end_connections();
            work_.reset();
            for (auto& thread : threads_) thread.join();
        });
    }

  private:
    using Acceptor = asio::basic_socket_acceptor<tcp, Strand>;

    void listen() {
        const auto& options = service_.options;
        // The system's resolver takes an empty text for any free port and cuts a number that is too large.
        const auto port = parse_integer(options.port);
        if (!port || *port < 0 || *port > 65535) throw Error(fmt::format("invalid port '{}'", options.port));
        ErrorCode error;
        const auto endpoints = tcp::resolver(loop_).resolve(options.address, std::to_string(*port), error);
        if (error) throw Error(error.message());
        for (const auto& entry : endpoints) {
            try {
                acceptor_ = Acceptor(acceptor_.get_executor(), entry.endpoint());
                port_ = acceptor_.local_endpoint().port();
                return;
            } catch (const boost::system::system_error& failure) {
                error = failure.code();
            }
        }
        throw Error(error ? error.message() : "could not resolve to any address");
    }

    void run() {
        while (true) {
            try {
                loop_.run();
                return;
            } catch (const std::exception& error) {
                spdlog::error("a connection failed: {}", error.what());
            }
        }
    }

    asio::awaitable<void> accept() {
        asio::steady_timer pause(acceptor_.get_executor());
        std::string last_failure;
        while (!service_.stopping) {
            const std::string failure = co_await take_connection();
            if (!failure.empty() && !service_.stopping) {
                if (failure != last_failure) spdlog::warn("no new connections for now: {}", failure);
                // Mostly out of file descriptors: connections that end give some back.
                pause.expires_after(kAcceptPause);
                co_await pause.async_wait(kAsTuple);
            }
            last_failure = failure;
        }
    }

    // Gives the reason when there is none.
    asio::awaitable<std::string> take_connection() {
        try {
            Socket socket = co_await acceptor_.async_accept(asio::make_strand(loop_), asio::use_awaitable);
            ErrorCode ignored;
            socket.set_option(tcp::no_delay(true), ignored);
            Connection::start(std::move(socket), service_);
            co_return "";
        } catch (const boost::system::system_error& error) {
            co_return error.code().message();
        } catch (const std::exception& error) {
            co_return error.what();
        }
    }

    void end_connections() {
        std::unique_lock lock(service_.mutex);
        service_.stopping = true;
        asio::post(acceptor_.get_executor(), [this] {
            ErrorCode ignored;
            acceptor_.close(ignored);
        });
        const auto none_left = [this] { return service_.connections.empty(); };
        for (auto* connection : service_.connections) connection->end_in(Connection::Phase::kWaiting);
        if (service_.none_left.wait_for(lock, service_.options.idle_timeout, none_left)) return;
        for (auto* connection : service_.connections) connection->end_in(Connection::Phase::kReceiving);
        service_.none_left.wait(lock, none_left);
    }

    Service service_;
    asio::io_context& loop_ = *service_.loop;
    asio::executor_work_guard<asio::io_context::executor_type> work_{loop_.get_executor()};
    Acceptor acceptor_;
    int port_ = 0;
    std::vector<Thread> threads_;
    std::once_flag stopped_;
};

Server::Server(Options options, BlockingPool& pool, Planner planner)
    : impl_(std::make_unique<Impl>(std::move(options), pool, std::move(planner))) {}

Server::~Server() = default;

int Server::port() const { return impl_->port(); }

std::uint64_t Server::accepted() const { return impl_->accepted(); }

void Server::stop() { impl_->stop(); }

}  // namespace tavro::net
