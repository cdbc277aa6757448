/*
 * Drives a relay between two scripted peers: `vendor` accepts the WebSocket that the relay opens,
 * and `local` plays the server that requests and streams are passed on to. A test sends JSON
 * frames down the vendor's socket, then reads the answers there or looks at what reached `local`.
 * Frames with an `id` are single requests; those with a `t` belong to streams, which `sid` tells
 * apart. Tests that exchange frames call `start_connected` first, while those about failed
 * attempts script the vendor's replies before `start`.
 */
#include "link/relay.h"

#include <gmock/gmock.h>

#include <set>

#include "support/eventually.h"
#include "support/peer.h"

namespace tavro::test {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::Pair;

const std::string kPing = R"({"type":"ping"})", kPong = R"({"type":"pong"})";

// The id is `Json` and not `int` so that a test can also send 1.5 or a text.
std::string stream_open(const Json& sid, std::string_view path = "/hub") {
    return json_text({{"t", "stream_open"}, {"sid", sid}, {"path", path}});
}
std::string stream_data(int sid, std::string_view data) {
    return json_text({{"t", "stream_data"}, {"sid", sid}, {"data", data}});
}
std::string stream_close(int sid) { return json_text({{"t", "stream_close"}, {"sid", sid}}); }

// Both the vendor's relay and the local server are scripted.
class RelayTest : public testing::Test {
  protected:
    RelayTest() {
        vendor.on("/relay", Reply::websocket());
        local.on("/hub", Reply::websocket());
    }

    // Emplacing again destroys an earlier relay first, which lets one test start several in turn.
    // The short first wait keeps reconnects quick.
    void start(Relay::Times times = {.first_wait = 1ms}) {
        relay.emplace(
            relay_address(vendor.url()), [&](std::string_view refused) { return access(refused); }, http,
            std::stop_token(), times);
        connect();
    }
    // The relay's source of access: no value means signed out, an empty token means that there is
    // none for now, and a refusal of "access" is answered with "renewed". The second member ends
    // together with the current sign-in.
    std::optional<AccountAccess> access(std::string_view refused) {
        if (!signed_in) return std::nullopt;
        return AccountAccess{!has_token ? "" : refused == "access" ? "renewed" : "access", sign_in.load()->token()};
    }
    void connect() { relay->connect({local.port(), "service"}); }
    void start_connected() {
        start();
        socket = vendor.wait_for_socket();
    }
    bool reaches(std::string_view status) {
        return eventually([&] { return relay->status() == status; });
    }
    // Takes the next frame, whatever it answers. This fits only while no other answer is due, and
    // tests use it to show that earlier frames were left unanswered.
    std::string ask(const std::string& frame) {
        socket->send(frame);
        return socket->receive();
    }

    Peer vendor, local;
    net::HttpClient http;
    // Atomic because tests change these while the relay may be calling `access`.
    std::atomic<bool> signed_in = true, has_token = true;
    CancelFlag first_sign_in, second_sign_in;
    // Selects the flag that the next `access` hands out. The earlier flag stays alive, so it can
    // still be raised after the switch.
    std::atomic<const CancelFlag*> sign_in = &first_sign_in;
    // Stands after everything that its callback reads: members are destroyed in reverse order, so
    // the relay ends before them.
    std::optional<Relay> relay;
    std::shared_ptr<Conversation> socket;
};

TEST(RelayAddress, FollowsTheAccountService) {
    EXPECT_EQ(relay_address("https://a.example/v1"), "wss://a.example/v1/relay");
    EXPECT_EQ(relay_address("http://127.0.0.1:1"), "ws://127.0.0.1:1/relay");
}

TEST_F(RelayTest, ReplaysARequestWithTheServiceTokenAndOnlyTheHeadersThatItMayCarry) {
    start_connected();
    EXPECT_EQ(vendor.requests()[0].header("authorization"), "Bearer access");
    // The byte \xff is not valid UTF-8 and must come back as U+FFFD, since the answer travels as
    // JSON. Of the three headers only the session id may pass: the content type is not ASCII, and
    // `x` is not one that is carried.
    local.on("/mcp",
             Reply::text("a\xff", 202).header("mcp-session-id", "s").header("content-type", "é").header("x", "y"));
    // The id is echoed whatever its shape, "post" becomes "POST", and the query keeps its %2F
    // undecoded. Of the request's own headers only `Accept` survives: the authorization and the
    // x-tavro names are not taken from the frame, and a content type of 1 is no text.
    EXPECT_EQ(
        ask(R"({"id":[null],"method":"post","path":"/mcp?a=%2F","workspace":"sales-1","body":"{}","headers":)"
            R"({"Authorization":"x","x-tavro-person":"x","x-tavro-workspace":"x","Accept":"a","content-type":1}})"),
        "{\"id\":[null],\"status\":202,\"headers\":{\"mcp-session-id\":\"s\"},\"body\":\"a\uFFFD\"}");
    ask(R"({"id":2,"method":"GET","path":"/mcp","workspace":"w_1","body":"{}"})");

    const auto post = local.requests().at(0), get = local.requests().at(1);
    EXPECT_EQ(post.method + " " + post.query + " " + post.body, "POST a=%2F {}");
    EXPECT_THAT(
        std::vector(post.headers.begin(), post.headers.end()),
        ElementsAre(Pair("Host", testing::_), Pair("authorization", "Bearer service"),
                    Pair("x-tavro-local-workspace", "sales-1"), Pair("Accept", "a"), Pair("Content-Length", "2")));
    // Without the name, the request would reach another workspace.
    EXPECT_EQ(get.body + get.header("x-tavro-local-workspace"), "w_1");
}

TEST_F(RelayTest, SendsNothingForAFrameThatIsRefusedOrMeansNothing) {
    start_connected();
    // Only some methods and paths are passed on. Appended to a base address, "@evil.example/mcp"
    // would name another host, and a line break would begin a new header, so the path is judged
    // before anything is sent.
    const std::pair<std::string, std::string> refused[] = {
        {"PUT", "/mcp"},     {"GET", "/admin/people"},     {"GET", "/mcp/../local/status"},
        {"GET", "/mcp?a b"}, {"GET", "@evil.example/mcp"}, {"GET", "/mcp?\r\nx-tavro-person:x"},
        {"", "/health"},
    };
    for (const auto& [method, path] : refused)
        EXPECT_EQ(ask(json_text({{"id", 1}, {"method", method}, {"path", path}})),
                  R"({"id":1,"status":403,"headers":{},"body":"path refused"})");
    const std::string unreachable = R"({"id":1,"status":502,"headers":{},"body":"local server unreachable"})";
    // A header value or workspace name that cannot be sent gets the same 502 as a server that is
    // down, although no connection is made, as the count further down shows.
    EXPECT_EQ(ask(R"({"id":1,"method":"GET","path":"/mcp","headers":{"accept":"a\r\nx-tavro-person: x"}})"),
              unreachable);
    EXPECT_EQ(ask(R"({"id":1,"method":"GET","path":"/mcp","headers":{"accept":"a\u0001"}})"), unreachable);
    EXPECT_EQ(ask(R"({"id":1,"method":"GET","path":"/mcp","workspace":" "})"), unreachable);

    // A stream id must be a positive whole number. Any other cannot be named in the answer, so the
    // close carries 0.
    for (const Json& sid : {Json(0), Json(-1), Json(1.5), Json("1")}) EXPECT_EQ(ask(stream_open(sid)), stream_close(0));
    EXPECT_EQ(ask(stream_open(4, "/mcp")), stream_close(4));
    // None of these gets an answer: deeply nested text, an array instead of an object, and frames
    // for stream 4, which was never opened. The pong being the next frame proves both the silence
    // and that the relay still works.
    for (const auto& text :
         {std::string(1'000'000, '['), std::string(R"(["id"])"), stream_data(4, "x"), stream_close(4)})
        socket->send(text);
    EXPECT_EQ(ask(kPing), kPong);
    EXPECT_EQ(local.connections(), 0);

    local.stop();
    EXPECT_EQ(ask(R"({"id":1,"method":"GET","path":"/health"})"), unreachable);
    EXPECT_EQ(ask(stream_open(5)), stream_close(5));
}

// The client is named in a header, by which the tests below set one client's requests apart from
// another's.
std::string request_through(std::string_view client, int id, std::string_view path = "/mcp", std::size_t size = 1) {
    return json_text({{"id", id},
                      {"method", "POST"},
                      {"path", path},
                      {"headers", {{"X-Tavro-Client", client}}},
                      {"body", std::string(size, 'x')}});
}

TEST_F(RelayTest, OneClientsSlowRequestsKeepNobodyElseWaiting) {
    start_connected();
    Gate gate;
    local.on("/mcp", Reply::text("late").held_by(gate));
    local.on("/health", Reply::text("quick"));
    // None of these can finish before the gate opens, so the next two frames can only be the other
    // client's answer and the pong.
    for (int id = 0; id < 300; ++id) socket->send(request_through("slow", id));
    EXPECT_EQ(parse_json(ask(request_through("other", 300, "/health")))->at("body"), "quick");
    EXPECT_EQ(ask(kPing), kPong);
    gate.release();
    std::set<int> answered;
    // Answers may come in any order. 300 frames with 300 different ids mean that each request was
    // answered exactly once.
    for (int count = 0; count < 300; ++count) answered.insert(parse_json(socket->receive())->at("id").get<int>());
    EXPECT_EQ(answered.size(), 300);
    EXPECT_LT(local.most_at_once(), 100);
}

TEST_F(RelayTest, RefusesRequestsOnceManyMegabytesWait) {
    start_connected();
    Gate gate;
    local.on("/mcp", Reply::text("late").held_by(gate));
    for (int id = 0; id < 100; ++id) socket->send(request_through("slow", id));
    // The small requests are held at the gate, so this body has to wait in memory. Its 9 MB bring
    // the waiting total over the limit, and the request after it is refused at once.
    socket->send(request_through("slow", 100, "/mcp", 9'000'000));
    EXPECT_EQ(ask(request_through("slow", 101)),
              R"({"id":101,"status":503,"headers":{},"body":"too many requests wait"})");
    gate.release();
    // These are the ids 0 to 100: the large request was accepted and is carried out, and only the
    // one that followed it was refused.
    for (int answers = 0; answers < 101; ++answers) EXPECT_EQ(parse_json(socket->receive())->at("status"), 200);
}

TEST_F(RelayTest, CarriesAStreamBothWaysUntilEitherSideClosesIt) {
    start_connected();
    Gate gate;
    // The gate holds back the local handshake, so both data frames arrive before the stream is
    // open and must be kept in order. The pong shows that the relay does not block meanwhile.
    local.queue("/hub", {Reply::websocket().held_by(gate)});
    for (const auto& frame : {stream_open(1), stream_data(1, "first"), stream_data(1, "second")}) socket->send(frame);
    EXPECT_EQ(ask(kPing), kPong);
    gate.release();
    const auto hub = local.wait_for_socket();
    EXPECT_EQ(local.requests()[0].header("authorization"), "Bearer service");
    EXPECT_EQ(hub->receive(), "first");
    EXPECT_EQ(hub->receive(), "second");
    hub->send("back");
    hub->socket().close();
    // What the local side sent before closing must reach the vendor before the close does.
    EXPECT_EQ(socket->receive(), stream_data(1, "back"));
    EXPECT_EQ(socket->receive(), stream_close(1));

    // The close follows at once, perhaps before the local handshake is done, and yet "last" must
    // be delivered first.
    for (const auto& frame : {stream_open(2), stream_data(2, "last"), stream_close(2)}) socket->send(frame);
    EXPECT_EQ(local.wait_for_socket(2)->receive(), "last");
    local.wait_for_socket(2)->wait_for_end();
}

TEST_F(RelayTest, KeepsTheSuccessorOfAReplacedStream) {
    start_connected();
    socket->send(stream_open(1));
    const auto replaced = local.wait_for_socket(1);
    // Opening an id that is in use replaces its stream. The end of the old one must neither remove
    // the new entry for id 1 nor send a close for it, so the next frame from the relay is the data
    // "back".
    socket->send(stream_open(1));
    const auto successor = local.wait_for_socket(2);
    replaced->wait_for_end();

    socket->send(stream_data(1, "there"));
    EXPECT_EQ(successor->receive(), "there");
    successor->send("back");
    EXPECT_EQ(socket->receive(), stream_data(1, "back"));
}

TEST_F(RelayTest, ClosesItsStreamsWhenTheConnectionEndsAndWhenItIsStopped) {
    start_connected();
    socket->send(stream_open(1));
    const auto first = local.wait_for_socket(1);
    socket->socket().close();
    first->wait_for_end();

    socket = vendor.wait_for_socket(2);
    local.on("/mcp", Reply::silence());
    socket->send(R"({"id":1,"method":"GET","path":"/mcp"})");
    socket->send(stream_open(1));
    const auto second = local.wait_for_socket(2);
    // Makes sure that a request is under way, so that `stop` is shown not to wait for an answer
    // that never comes.
    local.wait_for_requests(1, "/mcp");
    relay->stop();
    EXPECT_EQ(relay->status(), "stopped");
    second->wait_for_end();
    socket->wait_for_end();
}

TEST_F(RelayTest, StaysOffWhenReplacedOrSignedOutUntilItIsAskedAgain) {
    start_connected();
    // Asking again while connected opens no second connection: the vendor has still seen a single
    // request after the close.
    connect();
    // The close code 4000 is reported as "replaced", and the relay does not reconnect by itself.
    socket->socket().close(4000);
    ASSERT_TRUE(reaches("replaced"));
    EXPECT_EQ(vendor.requests().size(), 1);

    connect();
    ASSERT_TRUE(reaches("connected"));
    // Must be set before the socket closes, because the relay asks for access again as soon as it
    // reconnects.
    signed_in = false;
    vendor.wait_for_socket(2)->socket().close();
    ASSERT_TRUE(reaches("stopped"));
    EXPECT_EQ(vendor.requests().size(), 2);
}

TEST_F(RelayTest, GoesOnOnceThereIsATokenAgainAndEndsWithItsSignIn) {
    // A missing token is not a missing account: the relay stays "connecting" and goes on asking
    // until there is one.
    has_token = false;
    start();
    EXPECT_TRUE(reaches("connecting"));
    has_token = true;
    socket = vendor.wait_for_socket();
    // The relay asks for the next sign-in as soon as this one has ended.
    sign_in = &second_sign_in;
    first_sign_in.raise();
    socket->wait_for_end();
    EXPECT_TRUE(vendor.wait_for_socket(2));
    signed_in = false;
    second_sign_in.raise();
    EXPECT_TRUE(reaches("stopped"));
}

TEST_F(RelayTest, WaitsTwiceAsLongAfterEachFailureAndLeavesASilentRelay) {
    // After three failures the vendor accepts the fourth attempt but then says nothing. A fifth
    // comes only because the relay leaves that connection after 50 ms of silence.
    vendor.queue({Reply::status(401), Reply::drop(), Reply::status(503)});
    start({.silence = 50ms, .first_wait = 20ms});
    const auto attempts = vendor.wait_for_requests(5);
    // The waits double from 20 to 40 to 80 ms. Only lower bounds are checked, since a busy machine
    // may add any delay.
    EXPECT_GE(attempts[1].arrived - attempts[0].arrived, 20ms);
    EXPECT_GE(attempts[2].arrived - attempts[1].arrived, 40ms);
    EXPECT_GE(attempts[3].arrived - attempts[2].arrived, 80ms);
    EXPECT_EQ(attempts[1].header("authorization"), "Bearer renewed") << "only the refused token is replaced";
    EXPECT_EQ(attempts[2].header("authorization"), "Bearer access");
}

TEST_F(RelayTest, StopsAtOnceDuringAHandshakeOrAWait) {
    for (const auto& reply : {Reply::silence(), Reply::status(503)}) {
        vendor.forget_requests();
        vendor.queue({reply});
        // With an hour for both the handshake and the wait, the test can end soon only if `stop`
        // interrupts them.
        start({.handshake = 1h, .first_wait = 1h});
        vendor.wait_for_requests(1);
        EXPECT_EQ(relay->status(), "connecting");
        relay->stop();
        EXPECT_EQ(relay->status(), "stopped");
    }
}

}  // namespace
}  // namespace tavro::test
