#include "net/server.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <future>
#include <thread>

#include "base/error.h"

namespace tavro::net {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// A peer that sends exactly the bytes it is told to.
class RawPeer {
  public:
    explicit RawPeer(int port) : socket_(::socket(AF_INET, SOCK_STREAM, 0)) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(static_cast<std::uint16_t>(port));
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        connected_ = ::connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
        const timeval patience{20, 0};
        ::setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    }
    ~RawPeer() { ::close(socket_); }
    RawPeer(const RawPeer&) = delete;
    RawPeer& operator=(const RawPeer&) = delete;

    bool connected() const { return connected_; }

    bool send(std::string_view bytes) {
        return ::send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(bytes.size());
    }

    // No more will be sent; answers can still be read.
    void finish() { ::shutdown(socket_, SHUT_WR); }

    std::string receive(std::size_t count) {
        std::string text(count, '\0');
        const auto got = ::recv(socket_, text.data(), count, MSG_WAITALL);
        text.resize(got > 0 ? static_cast<std::size_t>(got) : 0);
        return text;
    }

    // Waits for as many bytes as expected, so the connection may stay open.
    void expect(const std::string& answer) { EXPECT_EQ(receive(answer.size()), answer); }

    std::string receive_all() {
        std::string text;
        for (std::string part = receive(65536); !part.empty(); part = receive(65536)) text += part;
        return text;
    }

  private:
    int socket_;
    bool connected_ = false;
};

constexpr auto kIdleTime = 1000ms;
constexpr std::size_t kLarge = 24 * 1024 * 1024;

Response text_answer(std::string body) {
    Response response;
    response.body = std::move(body);
    return response;
}

class ServerTest : public testing::Test {
  protected:
    Plan plan(const Request& head) {
        if (head.path == "/unplanned") throw Error("no plan");
        Plan plan;
        plan.in_place = head.path == "/in-place";
        plan.body_limit = head.path == "/no-body" ? 0 : head.path == "/upload" ? 8 * 1024 * 1024 : 10;
        plan.handle = [this](const Request& request) { return answer(request); };
        return plan;
    }

    Response answer(const Request& request) {
        if (request.path == "/fails") throw Error("broken");
        if (request.path == "/split") {
            Response response = text_answer("HTTP/1.1 200 OK");
            response.headers.add("x-name", "a\r\nset-cookie: b");
            return response;
        }
        if (request.path == "/unchanged") {
            Response response = text_answer("not to be sent");
            response.status = 304;
            return response;
        }
        if (request.path == "/large") return text_answer(std::string(kLarge, 'x'));
        if (request.path == "/upload") return text_answer(std::to_string(request.body.size()));
        if (request.path == "/waits") {
            started_.set_value();
            release_.get_future().wait();
        }
        return text_answer(request.method + " " + request.path + " " + request.query + " " + request.body);
    }

    // All that the server answers to these bytes until it ends the connection.
    std::string exchange(std::string_view sent) {
        RawPeer peer(server_.port());
        EXPECT_TRUE(peer.send(sent));
        peer.finish();
        return peer.receive_all();
    }

    std::promise<void> started_;
    std::promise<void> release_;
    BlockingPool pool_;
    Server server_{{.address = "127.0.0.1", .port = "0", .threads = 2, .idle_timeout = kIdleTime},
                   pool_,
                   [this](const Request& head) { return plan(head); }};
};

const std::string kTooLarge =
    "HTTP/1.1 413 Payload Too Large\r\ncontent-type: text/plain; charset=utf-8\r\ncontent-length: 56\r\n"
    "connection: close\r\n\r\nFailed to buffer the request body: length limit exceeded";
const std::string kBad = "HTTP/1.1 400 Bad Request\r\ncontent-length: 0\r\nconnection: close\r\n\r\n";
const std::string kFailed = "HTTP/1.1 500 Internal Server Error\r\ncontent-length: 0\r\n";

TEST_F(ServerTest, AnswersRawRequests) {
    const struct {
        std::string sent;
        std::string answered;
    } cases[] = {
        {"GET /a%20b?c=d HTTP/1.1\r\n\r\n", "HTTP/1.1 200 OK\r\ncontent-length: 15\r\n\r\nGET /a%20b c=d "},
        {"GET http://host/a HTTP/1.1\r\n\r\n", "HTTP/1.1 200 OK\r\ncontent-length: 8\r\n\r\nGET /a  "},
        {"BREW /in-place HTTP/1.1\r\n\r\n", "HTTP/1.1 200 OK\r\ncontent-length: 16\r\n\r\nBREW /in-place  "},
        {"HEAD /a HTTP/1.1\r\n\r\n", "HTTP/1.1 200 OK\r\ncontent-length: 9\r\n\r\n"},
        {"GET /a HTTP/1.0\r\n\r\n", "HTTP/1.1 200 OK\r\ncontent-length: 8\r\nconnection: close\r\n\r\nGET /a  "},
        {"GET /a HTTP/1.0\r\nConnection: keep-alive\r\n\r\n",
         "HTTP/1.1 200 OK\r\ncontent-length: 8\r\nconnection: keep-alive\r\n\r\nGET /a  "},
        {"PUT /a HTTP/1.1\r\nContent-Length: 10\r\n\r\n0123456789",
         "HTTP/1.1 200 OK\r\ncontent-length: 18\r\n\r\nPUT /a  0123456789"},
        {"PUT /a HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n4\r\n0123\r\n6;x=y\r\n456789\r\n0\r\n\r\n",
         "HTTP/1.1 200 OK\r\ncontent-length: 18\r\n\r\nPUT /a  0123456789"},
        // Two requests at once are answered in their order, on the same connection.
        {"PUT /a HTTP/1.1\r\nContent-Length: 1\r\n\r\n1GET /fails HTTP/1.1\r\n\r\nGET /b HTTP/1.1\r\n\r\n",
         "HTTP/1.1 200 OK\r\ncontent-length: 9\r\n\r\nPUT /a  1" + kFailed +
             "\r\nHTTP/1.1 200 OK\r\ncontent-length: 8\r\n\r\nGET /b  "},
        {"GET /split HTTP/1.1\r\n\r\n", kFailed + "\r\n"},
        {"GET /unchanged HTTP/1.1\r\n\r\n", "HTTP/1.1 304 Not Modified\r\n\r\n"},
        {"GET /unplanned HTTP/1.1\r\n\r\n", kFailed + "connection: close\r\n\r\n"},
        {"PUT /a HTTP/1.1\r\nContent-Length: 11\r\n\r\n0123456789x", kTooLarge},
        {"PUT /a HTTP/1.1\r\nContent-Length: 99999999999\r\nExpect: 100-continue\r\n\r\n", kTooLarge},
        {"PUT /a HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n6\r\n012345\r\n5\r\n6789x\r\n0\r\n\r\n", kTooLarge},
        {"PUT /no-body HTTP/1.1\r\nContent-Length: 99999999999\r\n\r\nabc",
         "HTTP/1.1 200 OK\r\ncontent-length: 14\r\nconnection: close\r\n\r\nPUT /no-body  "},
        {"nonsense\r\n\r\n", kBad},
        {"GET /a HTTP/1.1\r\nHost", kBad},
        {"PUT /a HTTP/1.1\r\nContent-Length: 5\r\n\r\nab", kBad},
        {"PUT /a HTTP/1.1\r\nContent-Length: -1\r\n\r\n", kBad},
        {"PUT /a HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\nzz\r\n", kBad},
        // Two readings of where the message ends let one request hide another.
        {"PUT /a HTTP/1.1\r\nContent-Length: 3\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n", kBad},
        {"PUT /a HTTP/1.1\r\nTransfer-Encoding: gzip\r\n\r\n", kBad},
        {"GET /a HTTP/1.1\r\nX-Long: " + std::string(70'000, 'x') + "\r\n\r\n",
         "HTTP/1.1 431 Request Header Fields Too Large\r\ncontent-length: 0\r\nconnection: close\r\n\r\n"},
        {"PUT /a HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n1;" + std::string(200'000, 'x'), kBad},
        {"", ""},
    };
    for (const auto& [sent, answered] : cases) EXPECT_EQ(exchange(sent), answered) << sent.substr(0, 200);
}

TEST_F(ServerTest, InvitesABodyThatWaits) {
    RawPeer peer(server_.port());
    peer.send("PUT /a HTTP/1.1\r\nContent-Length: 2\r\nExpect: 100-continue\r\n\r\n");
    peer.expect("HTTP/1.1 100 Continue\r\n\r\n");
    peer.send("xy");
    peer.expect("HTTP/1.1 200 OK\r\ncontent-length: 10\r\n\r\nPUT /a  xy");
}

TEST_F(ServerTest, TakesLargeBodiesAndSendsLargeAnswers) {
    const std::string body(8 * 1024 * 1024, 'b');
    EXPECT_TRUE(
        exchange("PUT /upload HTTP/1.1\r\nContent-Length: 8388608\r\n\r\n" + body).ends_with("\r\n\r\n8388608"));
    EXPECT_GT(exchange("GET /large HTTP/1.1\r\n\r\n").size(), kLarge);
}

// Each peer sends its first part at once, then one byte after the other, well within the idle time.
TEST_F(ServerTest, DropsPeersThatSendTooSlowly) {
    RawPeer silent(server_.port());
    RawPeer head(server_.port());
    RawPeer body(server_.port());
    head.send("GET /a HTTP/1.1\r\nX-Slow: ");
    body.send("PUT /upload HTTP/1.1\r\nContent-Length: 999\r\n\r\n");
    const auto begin = Clock::now();
    for (bool head_open = true, body_open = true; head_open || body_open;) {
        std::this_thread::sleep_for(50ms);
        head_open = head_open && head.send("x");
        body_open = body_open && body.send("x");
        ASSERT_LT(Clock::now() - begin, 15s);
    }
    for (auto* peer : {&silent, &head, &body}) EXPECT_EQ(peer->receive_all(), "");
}

TEST_F(ServerTest, DropsPeersThatDoNotRead) {
    RawPeer peer(server_.port());
    peer.send("GET /large HTTP/1.1\r\n\r\n");
    std::this_thread::sleep_for(2 * kIdleTime);
    EXPECT_LT(peer.receive_all().size(), kLarge);
}

TEST_F(ServerTest, StopEndsIdleConnectionsAndAnswersRequestsUnderWay) {
    RawPeer waiting(server_.port());
    waiting.send("GET /waits HTTP/1.1\r\n\r\n");
    started_.get_future().wait();
    RawPeer idle(server_.port());
    idle.send("GET /a HTTP/1.1\r\n\r\n");
    idle.expect("HTTP/1.1 200 OK\r\ncontent-length: 8\r\n\r\nGET /a  ");
    const auto idle_since = Clock::now();

    auto stopped = std::async(std::launch::async, [&] { server_.stop(); });
    EXPECT_EQ(idle.receive_all(), "");
    EXPECT_LT(Clock::now() - idle_since, kIdleTime);
    // Longer than the idle time: a handler may take as long as it needs.
    EXPECT_EQ(stopped.wait_for(1.5 * kIdleTime), std::future_status::timeout);
    EXPECT_FALSE(RawPeer(server_.port()).connected());
    release_.set_value();
    EXPECT_EQ(waiting.receive_all(), "HTTP/1.1 200 OK\r\ncontent-length: 12\r\nconnection: close\r\n\r\nGET /waits  ");
    stopped.get();
    server_.stop();
}

TEST_F(ServerTest, StopWaitsForARequestStillBeingSentButNotForEver) {
    const std::string start = "PUT /a HTTP/1.1\r\nContent-Length: 2\r\n\r\n";
    RawPeer finishing(server_.port());
    RawPeer stuck(server_.port());
    finishing.send(start);
    stuck.send(start);
    std::this_thread::sleep_for(100ms);
    auto stopped = std::async(std::launch::async, [&] { server_.stop(); });
    std::this_thread::sleep_for(50ms);
    finishing.send("xy");
    EXPECT_TRUE(finishing.receive_all().ends_with("connection: close\r\n\r\nPUT /a  xy"));
    EXPECT_EQ(stuck.receive_all(), "");
    EXPECT_EQ(stopped.wait_for(15s), std::future_status::ready);
}

TEST_F(ServerTest, AnswersThatNoThreadTakesTheRequest) {
    pool_.stop();
    EXPECT_EQ(exchange("GET /a HTTP/1.1\r\n\r\n"), "HTTP/1.1 503 Service Unavailable\r\ncontent-length: 0\r\n\r\n");
}

TEST_F(ServerTest, AddressInUse) {
    const auto port = std::to_string(server_.port());
    try {
        Server second({.address = "127.0.0.1", .port = port}, pool_, [](const Request&) { return Plan(); });
        FAIL();
    } catch (const Error& error) {
        EXPECT_STREQ(error.what(), "Address already in use");
    }
}

}  // namespace
}  // namespace tavro::net
