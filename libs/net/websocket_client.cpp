#include <fmt/format.h>

#include <boost/asio/ssl/context.hpp>
#include <boost/asio/ssl/stream.hpp>
#include <boost/asio/write.hpp>
#include <cstring>
#include <future>

#include "net/client_error.h"
#include "net/internal/outbound.h"
#include "net/internal/websocket_session.h"
#include "net/url.h"

namespace tavro::net {

namespace {

constexpr auto kStopGrace = std::chrono::milliseconds(400);
// Beast holds no header of 64 KB.
constexpr std::size_t kLongestHeader = 60 * 1024;

class TlsTransport : public Transport {
  public:
    TlsTransport(Socket socket, asio::ssl::context& context, const Url& url)
        : Transport(std::move(socket)), tls_(this->socket(), context) {
        const auto host = url.bare_host();
        SSL* ssl = tls_.native_handle();
        const bool expects_host =
            url.host_is_ip_address()
                ? X509_VERIFY_PARAM_set1_ip_asc(SSL_get0_param(ssl), host.c_str()) == 1
                : SSL_set1_host(ssl, host.c_str()) == 1 && SSL_set_tlsext_host_name(ssl, host.c_str()) == 1;
        if (!expects_host) throw ClientError(Failure::BadRequest, fmt::format("host '{}' is not valid for TLS", host));
    }

    void begin(std::function<void(ErrorCode)> done) override {
        tls_.async_handshake(asio::ssl::stream_base::client, std::move(done));
    }
    void read_some(asio::mutable_buffer into, Completion done) override { tls_.async_read_some(into, std::move(done)); }
    void write(const Buffers& from, Completion done) override { asio::async_write(tls_, from, std::move(done)); }

  private:
    asio::ssl::stream<Socket&> tls_;
};

asio::ssl::context verifying_context() {
    asio::ssl::context context(asio::ssl::context::tls_client);
    context.set_default_verify_paths();
    context.set_verify_mode(asio::ssl::verify_peer);
    SSL_CTX_set_min_proto_version(context.native_handle(), TLS1_2_VERSION);
    return context;
}

Url checked_url(const WebSocketClient::Call& call) {
    auto url = Url::parse(call.url);
    if (!url || (url->scheme() != "ws" && url->scheme() != "wss"))
        throw ClientError(Failure::BadRequest, "not a valid ws or wss address");
    if (url->user_info()) throw ClientError(Failure::BadRequest, "the address holds a user name or password");
    check_sendable(call.headers);
    for (const auto& [name, value] : call.headers)
        if (name.size() + value.size() > kLongestHeader) throw ClientError(Failure::BadRequest, "a header is too long");
    return std::move(*url);
}

tcp::endpoint endpoint_of(const sockaddr_storage& address) {
    tcp::endpoint endpoint;
    std::memcpy(endpoint.data(), &address, endpoint.capacity());
    return endpoint;
}

ClientError cancelled() { return {Failure::Cancelled, "the request was cancelled"}; }

ClientError timed_out() { return {Failure::TimedOut, "the connection timed out"}; }

// One call, from its connection to the end of its socket.
class Attempt {
  public:
    struct Target {
        Url url;
        Headers headers;
        std::vector<sockaddr_storage> addresses;
        Deadline deadline;
        std::stop_token cancel;
    };

    Attempt(Target target, std::shared_ptr<Transport> transport)
        : target_(std::move(target)), transport_(std::move(transport)) {}

    std::future<std::shared_ptr<WebSocket>> outcome() { return outcome_.get_future(); }

    static asio::awaitable<void> run(std::unique_ptr<Attempt> self, WebSocket::Options options, Loop& loop) {
        self->watch();
        auto error = co_await self->connect();
        if (!error) error = co_await self->begin();
        if (error) co_return self->settle(nullptr, error, std::nullopt);
        const Handshake handshake{self->target_.url.authority(), self->target_.url.target(), self->target_.headers,
                                  std::bind_front(&Attempt::settle, self.get())};
        auto websocket = call_websocket(self->transport_, handshake, std::move(options), loop);
        co_await std::move(websocket);
    }

  private:
    void watch() {
        alarm_.emplace(
            transport_->socket().get_executor(), [this] { give_up(timed_out()); }, target_.cancel,
            [this] { give_up(cancelled()); });
        alarm_->set(target_.deadline);
    }

    void give_up(ClientError reason) {
        if (!given_up_) given_up_ = std::move(reason);
        transport_->close();
    }

    asio::awaitable<ErrorCode> connect() {
        ErrorCode error = asio::error::operation_aborted;
        for (const auto& address : target_.addresses) {
            if (!error || given_up_) break;
            transport_->close();
            const auto endpoint = endpoint_of(address);
            std::tie(error) = co_await transport_->socket().async_connect(endpoint, kAsTuple);
        }
        if (!error) transport_->socket().set_option(tcp::no_delay(true), error);
        co_return error;
    }

    asio::awaitable<ErrorCode> begin() {
        const auto start = [this](auto handler) { transport_->begin(copyable(std::move(handler))); };
        const auto [error] = co_await asio::async_initiate<decltype(kAsTuple), void(ErrorCode)>(start, kAsTuple);
        co_return error;
    }

    void settle(std::shared_ptr<WebSocket> socket, ErrorCode error, std::optional<Response> head) {
        alarm_.reset();
        if (socket) return outcome_.set_value(std::move(socket));
        outcome_.set_exception(std::make_exception_ptr(given_up_ ? *given_up_ : failure(error, std::move(head))));
    }

    ClientError failure(const ErrorCode& error, std::optional<Response> head) const {
        if (!head) {
            return {Failure::Unreachable,
                    fmt::format("no WebSocket to host '{}': {}", target_.url.host(), error.message())};
        }
        const auto reason = head->status == 101 ? error.message() : fmt::format("HTTP {}", head->status);
        return {Failure::CutOff, fmt::format("the server did not accept the WebSocket: {}", reason), std::move(head)};
    }

    const Target target_;
    const std::shared_ptr<Transport> transport_;
    std::promise<std::shared_ptr<WebSocket>> outcome_;
    std::optional<ClientError> given_up_;
    std::optional<Alarm> alarm_;
};

}  // namespace

class WebSocketClient::Impl {
  public:
    Impl(BlockingPool& pool, std::stop_token stop) : loop_(pool, /*threads=*/1, kStopGrace, std::move(stop)) {}

    std::shared_ptr<WebSocket> connect(const Call& call, WebSocket::Options options) {
        const auto url = checked_url(call);
        const auto deadline = deadline_after(call.timeout);
        CancelFlag cancel(call.cancel);
        const std::stop_callback on_stop(loop_.stop_token(), [&] { cancel.raise(); });
        if (cancel.raised()) throw cancelled();
        if (call.timeout.count() <= 0) throw timed_out();

        auto addresses = look_up(url.host(), url.port(), cancel.token(), deadline);
        std::call_once(started_, [this] { loop_.start(); });
        const auto strand = loop_.new_strand();
        auto attempt = std::make_unique<Attempt>(
            Attempt::Target{url, call.headers, std::move(addresses), deadline, cancel.token()}, transport(strand, url));
        auto outcome = attempt->outcome();
        Loop::spawn(strand, Attempt::run(std::move(attempt), std::move(options), loop_));
        return outcome.get();
    }

  private:
    std::shared_ptr<Transport> transport(const Strand& strand, const Url& url) {
        if (url.scheme() == "ws") return std::make_shared<Transport>(Socket(strand));
        std::call_once(tls_made_, [this] { tls_ = verifying_context(); });
        return std::make_shared<TlsTransport>(Socket(strand), *tls_, url);
    }

    std::once_flag started_, tls_made_;
    // Made at the first use, because reading the system's certificates takes a while.
    std::optional<asio::ssl::context> tls_;
    Loop loop_;
};

WebSocketClient::WebSocketClient(BlockingPool& pool, std::stop_token stop)
    : impl_(std::make_unique<Impl>(pool, std::move(stop))) {}

WebSocketClient::~WebSocketClient() = default;

std::shared_ptr<WebSocket> WebSocketClient::connect(const Call& call, WebSocket::Options options) {
    return impl_->connect(call, std::move(options));
}

}  // namespace tavro::net
