/*
 * Takes TCP connections on one listening socket and runs a coroutine for each on an event loop,
 * leaving the HTTP exchange to `serve_connection`. The constructor binds before it starts the
 * loop, so a port that cannot be had throws at once. A single coroutine accepts: it takes a
 * caller, counts it, spawns its service on a strand of its own and begins again, pausing after a
 * failure. The count of open connections holds it back at the limit.
 */
#include "net/server.h"

#include <fmt/format.h>

#include <atomic>

#include "base/error.h"
#include "base/text.h"
#include "net/internal/connection.h"

namespace tavro::net {

namespace {

constexpr auto kAcceptPause = std::chrono::milliseconds(50);

using Acceptor = asio::basic_socket_acceptor<tcp, Strand>;

Acceptor listen(const Strand& strand, const Server::Options& options) {
    const auto port = port_number(options.port);
    ErrorCode error;
    const auto endpoints = tcp::resolver(strand).resolve(options.address, std::to_string(port), error);
    for (const auto& entry : endpoints) {
        try {
            return Acceptor(strand, entry.endpoint());
        } catch (const boost::system::system_error& failure) {
            // The next address is tried. When none works, the error of the last one tried is what
            // gets reported.
            error = failure.code();
        }
    }
    if (error == asio::error::access_denied && port < 1024)
        throw Error(fmt::format("{}: only root may listen on port {}. Choose one above 1023.", error.message(), port));
    if (endpoints.empty() || error == boost::system::errc::address_not_available)
        throw Error(fmt::format("cannot listen on '{}': {}", options.address, error.message()));
    throw Error(error.message());
}

}  // namespace

int port_number(const std::string& text) {
    // The system's resolver takes an empty text for any free port and cuts a number that is too large.
    const auto port = parse_integer(text);
    if (!port || *port < 0 || *port > 65535) throw Error(fmt::format("invalid port '{}'", text));
    return static_cast<int>(*port);
}

class Server::Impl {
  public:
    Impl(Options options, BlockingPool& pool, Planner planner)
        : loop_(pool, options.threads, options.stop_grace),
          service_{std::move(options), std::move(planner), loop_},
          acceptor_(listen(loop_.new_strand(), service_.options)),
          port_(acceptor_.local_endpoint().port()) {
        // Only now do all members exist that `accept` uses, the two counters at the bottom
        // included.
        loop_.start();
        Loop::spawn(acceptor_.get_executor(), accept());
    }

    ~Impl() { stop(); }

    int port() const { return port_; }
    std::uint64_t accepted() const { return accepted_; }
    void stop() { loop_.stop(); }

  private:
    asio::awaitable<void> accept() {
        const auto close = [this] {
            ErrorCode ignored;
            acceptor_.close(ignored);
        };
        const Alarm on_stop(acceptor_.get_executor(), close, loop_.stop_token(), close);
        asio::steady_timer pause(acceptor_.get_executor());
        // The epoch, so the first failure is logged at once. With a try every 50 ms, a minute of
        // failures would else give up to 1200 lines.
        Deadline next_warning;
        while (!loop_.stopping()) {
            const std::string failure = co_await take_connection();
            // Closing the acceptor makes a pending accept fail. Once the loop is stopping, that is
            // neither logged nor waited on.
            if (failure.empty() || loop_.stopping()) continue;
            if (Clock::now() >= next_warning) {
                spdlog::warn("no new connections for now: {}", failure);
                next_warning = Clock::now() + std::chrono::minutes(1);
            }
            // Connections that end make room again.
            pause.expires_after(kAcceptPause);
            co_await pause.async_wait(kAsTuple);
        }
        close();
    }

    // Gives the reason when there is none.
    asio::awaitable<std::string> take_connection() {
        // This coroutine alone raises the count, so it cannot pass the limit between here and the
        // spawn below.
        if (open_ >= service_.options.most_connections) co_return fmt::format("{} are open", open_.load());
        try {
            const auto strand = loop_.new_strand();
            Socket socket = co_await acceptor_.async_accept(strand, asio::use_awaitable);
            ErrorCode ignored;
            socket.set_option(tcp::no_delay(true), ignored);
            ++accepted_;
            // The count goes up here, before the next look at the limit, not when the new
            // coroutine first runs.
            Loop::spawn(strand, serve(std::move(socket), OpenCount(open_)));
            co_return "";
        } catch (const boost::system::system_error& error) {
            co_return error.code().message();
        } catch (const std::exception& error) {
            co_return error.what();
        }
    }

    // Counts a connection as open for as long as it lives.
    class OpenCount {
      public:
        explicit OpenCount(std::atomic<std::size_t>& open) : open_(&open) { ++open; }
        // The source is left with null, so that a connection is taken off the count once.
        OpenCount(OpenCount&& other) noexcept : open_(std::exchange(other.open_, nullptr)) {}
        ~OpenCount() {
            if (open_) --*open_;
        }

      private:
        std::atomic<std::size_t>* open_;
    };

    // The unnamed parameter lives in the coroutine's frame and lowers the count when that goes.
    asio::awaitable<void> serve(Socket socket, OpenCount) { co_await serve_connection(std::move(socket), service_); }

    // The order matters: `service_` refers to the loop, and `acceptor_` needs a strand of it and
    // the options that have moved into `service_`.
    Loop loop_;
    Service service_;
    Acceptor acceptor_;
    const int port_;
    std::atomic<std::uint64_t> accepted_ = 0;
    std::atomic<std::size_t> open_ = 0;
};

Server::Server(Options options, BlockingPool& pool, Planner planner)
    : impl_(std::make_unique<Impl>(std::move(options), pool, std::move(planner))) {}

Server::~Server() = default;

int Server::port() const { return impl_->port(); }

std::uint64_t Server::accepted() const { return impl_->accepted(); }

void Server::stop() { impl_->stop(); }

}  // namespace tavro::net
