#include "net/server.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "base/cancel.h"
#include "base/files.h"
#include "support/eventually.h"
#include "support/raw_socket.h"
#include "support/space.h"

namespace tavro::net {
namespace {

using namespace std::chrono_literals;
using test::RawSocket;
using Clock = std::chrono::steady_clock;

constexpr auto kIdleTime = 1000ms;
constexpr std::size_t kLarge = 24 * 1024 * 1024;

Response text_answer(std::string body) {
    Response response;
    response.body = std::move(body);
    return response;
}

// Waits for as many bytes as expected, so the connection may stay open.
void expect(RawSocket& socket, const std::string& answer) { EXPECT_EQ(socket.receive(answer.size()), answer); }

class ServerTest : public testing::Test {
  protected:
    // On a busy machine the test itself may stand still for seconds, and must not be dropped for that.
    explicit ServerTest(std::chrono::milliseconds idle_time = 60s, std::chrono::milliseconds stop_grace = kIdleTime)
        : idle_time_(idle_time), stop_grace_(stop_grace) {}

    Plan plan(const Request& head) {
        if (head.path == "/unplanned") throw Error("no plan");
        Plan plan;
        plan.in_place = head.path == "/in-place";
        plan.body_limit = head.path == "/no-body" ? 0 : head.path == "/upload" ? 8 * 1024 * 1024 : 10;
        if (head.path == "/checked") plan.refuse = refuse_strangers;
        if (head.path == "/shared") {
            plan.memory = &memory_;
            plan.body_not_kept = [](const Request&, const std::string&) { return text_answer("no room"); };
        }
        if (head.path == "/kept") {
            plan.body_limit = kLarge;
            const auto file = std::make_shared<TemporaryFile>(folder_.path() / "body");
            plan.keep = [this, file, fails = head.query == "fails"](std::string_view piece) {
                if (fails) throw Error("no room");
                EXPECT_LT(piece.size(), 400'000U);
                kept_ += piece;
            };
        }
        plan.handle = [this](const Request& request) { return answer(request); };
        return plan;
    }

    static std::optional<Response> refuse_strangers(const Request& head) {
        if (head.query == "fails") throw Error("broken");
        if (head.query == "known") return std::nullopt;
        return Response{.status = 401};
    }

    Response answer(const Request& request) {
        if (request.path == "/kept") {
            EXPECT_LT(request.body.size(), 400'000U);
            return text_answer(kept_ + request.body);
        }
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
        if (request.path == "/patient") {
            started_.set_value();
            abandoned_.set_value(!sleep_for(request.abandoned, 60s));
        }
        if (request.path == "/waits") {
            started_.set_value();
            release_.get_future().wait();
        }
        return text_answer(request.method + " " + request.path + " " + request.query + " " + request.body);
    }

    // All that the server answers to these bytes until it ends the connection.
    std::string exchange(std::string_view sent) {
        RawSocket peer(server_.port());
        EXPECT_TRUE(peer.send(sent));
        peer.finish();
        return peer.receive_all();
    }

    std::ptrdiff_t files() const { return std::distance(std::filesystem::directory_iterator(folder_.path()), {}); }

    test::TempFolder folder_;
    std::string kept_;
    MemoryShares memory_{11};  // 8 bytes for one owner
    std::promise<void> started_;
    std::promise<void> release_;
    std::promise<bool> abandoned_;
    BlockingPool pool_;
    const std::chrono::milliseconds idle_time_, stop_grace_;
    Server server_{
        {.address = "127.0.0.1", .port = "0", .threads = 2, .idle_timeout = idle_time_, .stop_grace = stop_grace_},
        pool_,
        [this](const Request& head) { return plan(head); }};
};

TEST_F(ServerTest, TellsAHandlerThatItsPeerIsGone) {
    // A peer may already have sent its next request.
    for (const auto& [with_reset, next] :
         {std::pair(false, ""), std::pair(true, ""), std::pair(false, "GET / HTTP/1.1\r\n\r\n")}) {
        started_ = {};
        abandoned_ = {};
        {
            RawSocket peer(server_.port());
            EXPECT_TRUE(peer.send(std::string("GET /patient HTTP/1.1\r\n\r\n") + next));
            started_.get_future().wait();
            if (with_reset) peer.reset_when_closed();
        }
        EXPECT_TRUE(abandoned_.get_future().get()) << "with reset: " << with_reset << next;
    }
}

struct ImpatientServer : ServerTest {
    ImpatientServer() : ServerTest(kIdleTime) {}
};

const std::string kTooLarge =
    "HTTP/1.1 413 Payload Too Large\r\ncontent-type: text/plain; charset=utf-8\r\ncontent-length: 56\r\n"
    "connection: close\r\n\r\nFailed to buffer the request body: length limit exceeded";
const std::string kBad = "HTTP/1.1 400 Bad Request\r\ncontent-length: 0\r\nconnection: close\r\n\r\n";
const std::string kFailed = "HTTP/1.1 500 Internal Server Error\r\ncontent-length: 0\r\n";
const std::string kUnknown = "HTTP/1.1 401 Unauthorized\r\ncontent-length: 0\r\nconnection: close\r\n\r\n";
const std::string kHeadTooLarge =
    "HTTP/1.1 431 Request Header Fields Too Large\r\ncontent-length: 0\r\nconnection: close\r\n\r\n";

std::string repeated(std::string_view text, int times) {
    std::string all;
    for (int i = 0; i < times; ++i) all += text;
    return all;
}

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
         "HTTP/1.1 200 OK\r\ncontent-length: 8\r\nconnection: close\r\n\r\nGET /a  "},
        {"PUT /checked?known HTTP/1.1\r\nContent-Length: 1\r\n\r\nx",
         "HTTP/1.1 200 OK\r\ncontent-length: 20\r\n\r\nPUT /checked known x"},
        // A body that was not read is never taken for the next request, and is not invited either.
        {"PUT /checked HTTP/1.1\r\nContent-Length: 9\r\n\r\nGET /a HTTP/1.1\r\n\r\n", kUnknown},
        {"PUT /checked HTTP/1.1\r\nContent-Length: 9\r\nExpect: 100-continue\r\n\r\n", kUnknown},
        {"PUT /checked HTTP/1.1\r\nContent-Length: 11\r\n\r\n", kTooLarge},
        {"PUT /checked?fails HTTP/1.1\r\nContent-Length: 1\r\n\r\nx", kFailed + "connection: close\r\n\r\n"},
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
        {"GET /unplanned HTTP/1.1\r\n\r\n", kFailed + "\r\n"},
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
        {"GET /a HTTP/1.1\r\nX-Long: " + std::string(70'000, 'x') + "\r\n\r\n", kHeadTooLarge},
        {"GET /a HTTP/1.1\r\n" + repeated("a:b\r\n", 129) + "\r\n", kHeadTooLarge},
        {"PUT /a HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n1;" + std::string(200'000, 'x'), kBad},
        {"", ""},
    };
    for (const auto& [sent, answered] : cases) EXPECT_EQ(exchange(sent), answered) << sent.substr(0, 200);
}

TEST_F(ServerTest, InvitesABodyThatWaits) {
    RawSocket peer(server_.port());
    peer.send("PUT /a HTTP/1.1\r\nContent-Length: 2\r\nExpect: 100-continue\r\n\r\n");
    expect(peer, "HTTP/1.1 100 Continue\r\n\r\n");
    peer.send("xy");
    expect(peer, "HTTP/1.1 200 OK\r\ncontent-length: 10\r\n\r\nPUT /a  xy");
}

TEST_F(ServerTest, TakesLargeBodiesAndSendsLargeAnswers) {
    const std::string body(8 * 1024 * 1024, 'b');
    EXPECT_TRUE(
        exchange("PUT /upload HTTP/1.1\r\nContent-Length: 8388608\r\n\r\n" + body).ends_with("\r\n\r\n8388608"));
    EXPECT_GT(exchange("GET /large HTTP/1.1\r\n\r\n").size(), kLarge);
}

TEST_F(ServerTest, ReadsARequestHoweverItIsCut) {
    const std::string sent = "PUT /a HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nxy\r\n0\r\nX-Late: 1\r\n\r\n";
    RawSocket peer(server_.port());
    for (std::size_t cut = 1; cut < sent.size(); ++cut) {
        peer.send(sent.substr(0, cut));
        std::this_thread::sleep_for(1ms);
        peer.send(sent.substr(cut));
        expect(peer, "HTTP/1.1 200 OK\r\ncontent-length: 10\r\n\r\nPUT /a  xy");
    }
}

TEST_F(ServerTest, HoldsLittleOfABodyThatIsKeptElsewhere) {
    std::string body;
    for (int i = 0; body.size() < 3'000'000; ++i) body += std::to_string(i);
    const auto sent = " HTTP/1.1\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
    EXPECT_TRUE(exchange("PUT /kept" + sent).ends_with("\r\n\r\n" + body));
    EXPECT_TRUE(exchange("PUT /kept?fails" + sent).starts_with("HTTP/1.1 503 "));
    EXPECT_EQ(files(), 0);
    {
        RawSocket leaving(server_.port());
        leaving.send("PUT /kept" + sent.substr(0, sent.size() - 1));
        ASSERT_TRUE(test::eventually([&] { return files() == 1; }));
    }
    EXPECT_TRUE(test::eventually([&] { return files() == 0; }));
}

TEST_F(ServerTest, BodiesShareTheirMemory) {
    const auto put = [](const std::string& rest) { return "PUT /shared HTTP/1.1\r\n" + rest; };
    const auto has_left = [&](int bytes) { return HeldShare(memory_, "").resize(bytes); };
    RawSocket holding(server_.port());
    holding.send(put("Content-Length: 6\r\n\r\n12345"));
    ASSERT_TRUE(test::eventually([&] { return !has_left(4); }));

    EXPECT_TRUE(exchange(put("Content-Length: 3\r\n\r\nabc")).ends_with(" abc"));
    EXPECT_TRUE(exchange(put("Content-Length: 4\r\n\r\n")).ends_with("no room"));
    EXPECT_TRUE(exchange(put("Transfer-Encoding: chunked\r\n\r\n4\r\nabcd\r\n")).ends_with("no room"));
    EXPECT_TRUE(exchange(put("Transfer-Encoding: chunked\r\n\r\n1;a-long-line")).ends_with("no room"));
    holding.finish();
    EXPECT_TRUE(test::eventually([&] { return has_left(8); }));
}

TEST(Server, CallersBeyondItsLimitWaitForAConnectionToEnd) {
    BlockingPool pool;
    Server server({.most_connections = 1}, pool,
                  [](const Request&) { return Plan{.handle = [](const Request&) { return Response(); }}; });
    const std::string answer = "HTTP/1.1 200 OK\r\ncontent-length: 0\r\n\r\n";
    RawSocket first(server.port()), second(server.port());
    second.send("GET / HTTP/1.1\r\n\r\n");
    first.send("GET / HTTP/1.1\r\n\r\n");
    expect(first, answer);
    EXPECT_EQ(server.accepted(), 1);
    first.finish();
    expect(second, answer);
}

// Each peer sends its first part at once, then one byte after the other, well within the idle time.
TEST_F(ImpatientServer, DropsPeersThatSendTooSlowly) {
    RawSocket silent(server_.port());
    RawSocket head(server_.port());
    RawSocket body(server_.port());
    head.send("GET /a HTTP/1.1\r\nX-Slow: ");
    body.send("PUT /upload HTTP/1.1\r\nContent-Length: 999\r\n\r\n");
    const auto begin = Clock::now();
    for (bool head_open = true, body_open = true; head_open || body_open;) {
        std::this_thread::sleep_for(50ms);
        head_open = head_open && head.send("x");
        body_open = body_open && body.send("x");
        ASSERT_LT(Clock::now() - begin, test::kPatience);
    }
    for (auto* peer : {&silent, &head, &body}) EXPECT_EQ(peer->receive_all(), "");
}

// The file of a request goes when its answer has been sent or given up.
TEST_F(ImpatientServer, DropsPeersThatDoNotRead) {
    kept_.assign(kLarge, 'x');
    RawSocket peer(server_.port());
    peer.send("GET /kept HTTP/1.1\r\n\r\n");
    EXPECT_EQ(peer.receive(1), "H");
    ASSERT_TRUE(test::eventually([&] { return files() == 0; }));
    EXPECT_LT(peer.receive_all().size(), kLarge);
}

struct UnhurriedServer : ServerTest {
    UnhurriedServer() : ServerTest(2 * kIdleTime) {}
};

// Each part is read well within the idle time, and the whole answer takes longer.
TEST_F(UnhurriedServer, GoesOnWithALongAnswerWhileItsPeerReads) {
    constexpr int kParts = 48;
    RawSocket peer(server_.port());
    peer.send("GET /large HTTP/1.1\r\n\r\n");
    peer.receive_head();
    const auto begin = Clock::now();
    for (int part = 1; part <= kParts; ++part) {
        ASSERT_EQ(peer.receive(kLarge / kParts).size(), kLarge / kParts) << "part " << part;
        std::this_thread::sleep_until(begin + part * 5 * kIdleTime / kParts);
    }
}

struct PatientServer : ServerTest {
    PatientServer() : ServerTest(60s, 60s) {}
};

TEST_F(PatientServer, StopEndsIdleConnectionsAtOnce) {
    RawSocket waiting(server_.port()), idle(server_.port());
    waiting.send("GET /waits HTTP/1.1\r\n\r\n");
    started_.get_future().wait();
    idle.send("GET /a HTTP/1.1\r\n\r\n");
    expect(idle, "HTTP/1.1 200 OK\r\ncontent-length: 8\r\n\r\nGET /a  ");
    const auto idle_since = Clock::now();
    auto stopped = std::async(std::launch::async, [&] { server_.stop(); });
    EXPECT_EQ(idle.receive_all(), "");
    EXPECT_LT(Clock::now() - idle_since, 50s);
    release_.set_value();
}

TEST_F(ImpatientServer, StopAnswersRequestsUnderWay) {
    RawSocket waiting(server_.port());
    waiting.send("GET /waits HTTP/1.1\r\n\r\n");
    started_.get_future().wait();
    auto stopped = std::async(std::launch::async, [&] { server_.stop(); });
    // Longer than the idle time: a handler may take as long as it needs.
    EXPECT_EQ(stopped.wait_for(1.5 * kIdleTime), std::future_status::timeout);
    EXPECT_FALSE(RawSocket(server_.port()).connected());
    release_.set_value();
    EXPECT_EQ(waiting.receive_all(), "HTTP/1.1 200 OK\r\ncontent-length: 12\r\nconnection: close\r\n\r\nGET /waits  ");
    stopped.get();
    server_.stop();
}

TEST_F(ServerTest, StopWaitsForARequestStillBeingSentButNotForEver) {
    RawSocket finishing(server_.port());
    RawSocket stuck(server_.port());
    for (auto* peer : {&finishing, &stuck}) {
        peer->send("PUT /a HTTP/1.1\r\nContent-Length: 2\r\nExpect: 100-continue\r\n\r\n");
        expect(*peer, "HTTP/1.1 100 Continue\r\n\r\n");
    }
    auto stopped = std::async(std::launch::async, [&] { server_.stop(); });
    EXPECT_TRUE(test::eventually([&] { return !RawSocket(server_.port()).connected(); }));
    finishing.send("xy");
    EXPECT_TRUE(finishing.receive_all().ends_with("connection: close\r\n\r\nPUT /a  xy"));
    EXPECT_EQ(stuck.receive_all(), "");
    EXPECT_EQ(stopped.wait_for(test::kPatience), std::future_status::ready);
}

TEST_F(ServerTest, StopEndsAnAnswerThatNobodyReads) {
    RawSocket peer(server_.port());
    peer.send("GET /large HTTP/1.1\r\n\r\n");
    peer.receive_head();
    server_.stop();
    EXPECT_LT(peer.receive_all().size(), kLarge);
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
