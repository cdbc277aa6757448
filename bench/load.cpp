/*
 * Times work and gathers the results, either by calling a function again and again or by sending
 * one prepared HTTP request over several connections at once. Under load each thread holds its own
 * connection and its own timing, and these are merged when it is done. Every timing is sorted
 * before it is handed out, because the percentiles are read by position. A call that fails throws,
 * and so ends the measurement instead of counting as a fast one.
 */
#include "load.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <exception>
#include <future>
#include <mutex>
#include <thread>

#include "base/error.h"

namespace tavro::bench {

namespace {

using Clock = std::chrono::steady_clock;

double milliseconds_since(Clock::time_point start) {
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

// One blocking connection to the local machine that is kept for many exchanges, one at a time. It
// owns its socket and so cannot be copied.
class Connection {
  public:
    explicit Connection(int port) : socket_(::socket(AF_INET, SOCK_STREAM, 0)) {
        sockaddr_in address{.sin_family = AF_INET,
                            .sin_port = htons(static_cast<std::uint16_t>(port)),
                            .sin_addr = {htonl(INADDR_LOOPBACK)},
                            .sin_zero = {}};
        if (::connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
            throw Error("the server takes no connection");
        // Without this, the system may hold back small packets for a while, and that wait would
        // show up in the times.
        const int on = 1;
        ::setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    }
    ~Connection() { ::close(socket_); }
    Connection(const Connection&) = delete;

    void exchange(const std::string& request) {
        // MSG_NOSIGNAL turns a closed connection into an error here, where otherwise SIGPIPE would
        // end the process.
        if (::send(socket_, request.data(), request.size(), MSG_NOSIGNAL) != static_cast<ssize_t>(request.size()))
            throw Error("the server closed the connection");
        answer_.clear();
        std::size_t whole = 0;
        // A whole of 0 means that the head is still incomplete. A complete answer has at least the
        // 4 characters that end its head, so the two cases cannot be confused.
        while (whole == 0 || answer_.size() < whole) {
            char buffer[16384];
            const auto size = ::recv(socket_, buffer, sizeof buffer, 0);
            if (size <= 0) throw Error("the server closed the connection");
            answer_.append(buffer, static_cast<std::size_t>(size));
            if (whole == 0) whole = answer_size();
        }
        // A tool can fail inside an answer with status 200, so the body is searched as well.
        if (!answer_.starts_with("HTTP/1.1 200") || answer_.find(R"("isError":true)") != answer_.npos)
            throw Error("unexpected answer: " + answer_);
    }

  private:
    // Of head and body; 0 while the head is not complete.
    std::size_t answer_size() const {
        const auto head = answer_.find("\r\n\r\n");
        if (head == answer_.npos) return 0;
        // The line break in front keeps a header that merely ends in this name from matching.
        constexpr std::string_view kLength = "\r\ncontent-length: ";
        std::string lowered = answer_.substr(0, head);
        std::ranges::transform(lowered, lowered.begin(), [](unsigned char c) { return std::tolower(c); });
        const auto length = lowered.find(kLength);
        std::size_t body = 0;
        if (length != lowered.npos)
            std::from_chars(lowered.data() + length + kLength.size(), lowered.data() + lowered.size(), body);
        // With the head's end found at 80 and a content length of 20, the answer is complete at
        // 104 characters. Without that header the body counts as empty.
        return head + 4 + body;
    }

    int socket_;
    std::string answer_;
};

// Asks go_on before each call, with the number of calls done. The seconds span the whole loop.
Timing timed(const std::function<void()>& body, const std::function<bool(std::size_t done)>& go_on) {
    Timing timing;
    const auto start = Clock::now();
    while (go_on(timing.milliseconds.size())) {
        const auto call = Clock::now();
        body();
        timing.milliseconds.push_back(milliseconds_since(call));
    }
    timing.seconds = milliseconds_since(start) / 1000;
    std::ranges::sort(timing.milliseconds);
    return timing;
}

}  // namespace

double Timing::percentile(double p) const {
    if (milliseconds.empty()) return 0;
    // Rounds down to an existing value: of 10 values, the 95th percentile is at 0.95 * 9 = 8.55,
    // so at index 8.
    return milliseconds[static_cast<std::size_t>(p / 100 * static_cast<double>(milliseconds.size() - 1))];
}

// A call that has begun is finished, so the total can exceed the duration.
Timing repeat(std::chrono::milliseconds duration, const std::function<void()>& body) {
    const auto start = Clock::now();
    return timed(body, [&](std::size_t) { return Clock::now() - start < duration; });
}

Timing repeat(int times, const std::function<void()>& body) {
    return timed(body, [&](std::size_t done) { return done < static_cast<std::size_t>(times); });
}

Timing repeat_beside(const std::function<void()>& work, const std::function<void()>& body) {
    // The explicit policy matters: work that was merely deferred would never report a timeout, and
    // the loop would not run.
    auto working = std::async(std::launch::async, work);
    Timing timing;
    while (working.wait_for(std::chrono::milliseconds(5)) == std::future_status::timeout) {
        const auto start = Clock::now();
        body();
        timing.milliseconds.push_back(milliseconds_since(start));
        // Adds up the calls alone, leaving out the pauses of 5 ms between them.
        timing.seconds += timing.milliseconds.back() / 1000;
    }
    // Rethrows what the work threw, so a failed drop does not pass for a measured one.
    working.get();
    std::ranges::sort(timing.milliseconds);
    return timing;
}

// The function reports its own duration, so it can leave its preparations out.
Timing collect(int times, const std::function<std::chrono::steady_clock::duration()>& measure) {
    Timing timing;
    for (int i = 0; i < times; ++i) {
        timing.milliseconds.push_back(std::chrono::duration<double, std::milli>(measure()).count());
        timing.seconds += timing.milliseconds.back() / 1000;
    }
    std::ranges::sort(timing.milliseconds);
    return timing;
}

Timing load(int port, const std::string& request, int connections, std::chrono::milliseconds duration) {
    Timing all;
    std::mutex mutex;
    std::exception_ptr failure;
    std::vector<std::thread> threads;
    for (int i = 0; i < connections; ++i) {
        threads.emplace_back([&] {
            try {
                Connection connection(port);
                const auto own = repeat(duration, [&] { connection.exchange(request); });
                std::lock_guard lock(mutex);
                all.milliseconds.insert(all.milliseconds.end(), own.milliseconds.begin(), own.milliseconds.end());
                // The threads run side by side, so the longest time counts and not the sum.
                all.seconds = std::max(all.seconds, own.seconds);
            } catch (...) {
                std::lock_guard lock(mutex);
                // An exception that left the thread would end the program. It is kept here and
                // thrown again once all threads are joined; of several, the last one stays.
                failure = std::current_exception();
            }
        });
    }
    for (auto& thread : threads) thread.join();
    if (failure) std::rethrow_exception(failure);
    std::ranges::sort(all.milliseconds);
    return all;
}

// No Connection header is sent: HTTP/1.1 keeps the connection open by default, as repeated
// exchanges need.
std::string http_request(const std::string& method, const std::string& path, const std::string& token,
                         const std::string& body) {
    std::string request = method + " " + path + " HTTP/1.1\r\nHost: localhost\r\n";
    if (!token.empty()) request += "Authorization: Bearer " + token + "\r\n";
    if (!body.empty())
        request += "Content-Type: application/json\r\nContent-Length: " + std::to_string(body.size()) + "\r\n";
    return request + "\r\n" + body;
}

}  // namespace tavro::bench
