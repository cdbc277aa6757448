/*
 * Tests WebSockets from both ends, over real connections on the local machine. Where both sides
 * behave, a SocketCaller or WebSocketClient talks to a Peer; where exact bytes matter, RawCall
 * plays the caller by hand, or the Peer replies with prepared frames. Conversations collect the
 * texts and the end of a socket, so a test sends, receives and then compares the cause and close
 * code of the end. Several tests depend on order, since replies are queued per request and sockets
 * are counted as they are accepted.
 */
#include "net/websocket.h"

#include <gmock/gmock.h>

#include <future>
#include <thread>

#include "base/cancel.h"
#include "net/client_error.h"
#include "net/server.h"
#include "support/peer.h"
#include "support/raw_socket.h"

namespace tavro::test {
namespace {

using namespace std::chrono_literals;
using net::WebSocket;
using testing::EndsWith;
using testing::FieldsAre;
using testing::HasSubstr;
using testing::StartsWith;
using Cause = WebSocket::End::Cause;
using enum From;

bool echo(WebSocket& socket, const std::string& text) { return socket.send(text); }

// Swaps the four letters of http for ws. The escaped space in the query lets a test see that it
// arrives undecoded.
std::string socket_url(const Peer& peer) { return "ws" + peer.url("/socket?a=%20").substr(4); }

TEST(WebSocket, CarriesTextsBothWaysAndTheHandshakesHeaders) {
    Peer peer(Reply::websocket());
    SocketCaller caller;
    const auto calling = caller.call(socket_url(peer), {{"Authorization", "Bearer t"}});
    const auto accepting = peer.wait_for_socket();
    const auto request = peer.requests("/socket").at(0);
    EXPECT_EQ(request.header("authorization"), "Bearer t");
    EXPECT_EQ(request.header("host"), "127.0.0.1:" + std::to_string(peer.port()));
    EXPECT_EQ(request.query, "a=%20");

    // The long text differs in its last byte, so a lost or misplaced end would show. Comparing
    // inside EXPECT_TRUE keeps a failure from printing nine million characters.
    for (const auto& text : {std::string("été"), std::string(), std::string(9'000'000, 'x') + "y"}) {
        calling->send(text);
        EXPECT_TRUE(accepting->receive() == text);
        accepting->send(text);
        EXPECT_TRUE(calling->receive() == text);
    }
}

TEST(WebSocket, KeepsTheOrderOfEachSendingThread) {
    Peer peer(Reply::websocket(echo));
    SocketCaller caller;
    const auto calling = caller.call(socket_url(peer));
    std::vector<std::jthread> senders;
    for (const char name : {'0', '1', '2', '3'}) {
        senders.emplace_back([&, name] {
            for (int i = 0; i < 200 && calling->socket().wait_for_room(8, {}); ++i)
                calling->send(name + std::to_string(i));
        });
    }
    // The first character of a text names its sender and the rest is that sender's counter, so
    // "317" must be the eighteenth text from thread 3. Texts of different threads may interleave
    // freely.
    int next[4] = {};
    for (int i = 0; i < 800; ++i) {
        const auto text = calling->receive();
        ASSERT_EQ(text.substr(1), std::to_string(next[text[0] - '0']++));
    }
}

TEST(WebSocket, IdleSocketsHoldNoThreadOfThePool) {
    BlockingPool one_thread(1);
    const auto accept = [](const net::Request& request) { return net::accept_websocket(request, {.on_text = echo}); };
    const net::Server listener({.threads = 1}, one_thread, [&](const auto&) { return net::Plan{.handle = accept}; });
    SocketCaller caller;
    std::vector<std::shared_ptr<Conversation>> open;
    // All 200 sockets are open before the first one speaks. If an open socket kept the pool's only
    // thread, the later handlers could not run.
    for (int i = 0; i < 200; ++i) open.push_back(caller.call("ws://127.0.0.1:" + std::to_string(listener.port())));
    for (const auto& conversation : open) {
        conversation->send("still here");
        EXPECT_EQ(conversation->receive(), "still here");
    }
}

TEST(WebSocket, EitherSideClosesWithItsCodeAfterWhatItSent) {
    for (const bool caller_closes : {true, false}) {
        Peer peer(Reply::websocket());
        SocketCaller caller;
        auto closing = caller.call(socket_url(peer));
        auto other = peer.wait_for_socket();
        if (!caller_closes) std::swap(closing, other);
        closing->send(std::string(2'000'000, 'x'));
        closing->send("last");
        // Closing must not overtake the two texts sent before it, yet it refuses further ones at
        // once.
        closing->socket().close(4000);
        EXPECT_FALSE(closing->send("too late"));

        EXPECT_EQ(other->receive().size(), 2'000'000);
        EXPECT_EQ(other->receive(), "last");
        EXPECT_THAT(other->wait_for_end(), FieldsAre(Cause::closed_by_peer, 4000));
        EXPECT_THAT(*closing->socket().wait_for_end(), FieldsAre(Cause::closed_here, 4000));
    }
}

TEST(WebSocket, BothSidesMayCloseAtOnceInTheMiddleOfTraffic) {
    Peer peer(Reply::websocket(echo));
    SocketCaller caller;
    // The growing text, from 1,000 to 200,000 bytes, moves the two closes to different points of
    // the transfer. The round also selects the socket that this call opened on the peer.
    for (std::size_t round = 1; round <= 200; ++round) {
        const auto calling = caller.call(socket_url(peer), {}, echo);
        const auto accepting = peer.wait_for_socket(round);
        calling->send(std::string(round * 1000, 'x'));
        accepting->send("y");
        const std::jthread other([&] { accepting->socket().close(); });
        calling->socket().close();
        EXPECT_EQ(calling->wait_for_end().code, WebSocket::kNormalClose);
        EXPECT_EQ(accepting->wait_for_end().code, WebSocket::kNormalClose);
    }
}

TEST(WebSocket, AStopOfEitherSideClosesAndTheSocketMayOutliveIt) {
    auto peer = std::make_unique<Peer>(Reply::websocket());
    BlockingPool pool;
    CancelFlag stop;
    auto client = std::make_unique<net::WebSocketClient>(pool, stop.token());
    const auto first = client->connect({.url = socket_url(*peer)}, {});
    const auto accepted = peer->wait_for_socket();
    // The flag ends the open socket with a close code that the other side gets to see, and the
    // client then refuses new connections.
    stop.raise();
    EXPECT_THAT(*first->wait_for_end(), FieldsAre(Cause::stopped, WebSocket::kGoingAway));
    EXPECT_THAT(accepted->wait_for_end(), FieldsAre(Cause::closed_by_peer, WebSocket::kGoingAway));
    EXPECT_THROW(client->connect({.url = socket_url(*peer)}, {}), net::ClientError);

    client = std::make_unique<net::WebSocketClient>(pool);
    const auto second = client->connect({.url = socket_url(*peer)}, {});
    const auto stopping = peer->wait_for_socket(2);
    // Now the accepting side goes first: destroying the peer stops its sockets, and the caller
    // learns of it as a close by the peer.
    peer.reset();
    EXPECT_EQ(stopping->wait_for_end().cause, Cause::stopped);
    EXPECT_THAT(*second->wait_for_end(), FieldsAre(Cause::closed_by_peer, WebSocket::kGoingAway));
    client.reset();
    // Both clients and the peer are gone by now, but the sockets are still held here. Sending must
    // fail quietly and closing again must do no harm.
    for (auto* socket : {first.get(), second.get(), &stopping->socket()}) {
        EXPECT_FALSE(socket->send("x"));
        socket->close();
    }
}

// Bytes that end a socket whose message limit is 100, whichever side reads them.
struct Ending {
    std::string bytes;
    Cause cause;
    // What the reading side reports in its end. It is 0 where no code was received, so it can
    // differ from the one told: a close frame without a code is reported as 0 and answered with
    // 1000.
    int code;
    int told;  // the code that the sender is told
};

std::vector<Ending> endings(From from) {
    // Only frames from the caller are masked, so a frame built for the opposite direction is wrong
    // for either reader.
    const auto other_side = from == caller ? server : caller;
    // The first two entries announce far more than they send, so the reader has to give up on the
    // head alone instead of waiting for the rest. The third passes the limit only as a sum: 60
    // bytes in an unfinished text (0x01) and 41 in its final continuation (0x80) make 101.
    return {
        {frame_head(from, kText, 1 << 30) + "abc", Cause::too_large, 1009, 1009},
        {frame_head(from, kBinary, 1ull << 62), Cause::too_large, 1009, 1009},
        {frame(from, 0x01, std::string(60, 'x')) + frame(from, 0x80, std::string(41, 'x')), Cause::too_large, 1009,
         1009},
        {frame(from, kText, "\xFF"), Cause::broken, 0, 1007},
        {frame(other_side, kText, "wrongly masked"), Cause::broken, 0, 1002},
        {frame(from, 0x83, "unknown kind"), Cause::broken, 0, 1002},
        {frame(from, kClose, ""), Cause::closed_by_peer, 0, 1000},
        {close_frame(from, 4000), Cause::closed_by_peer, 4000, 4000},
    };
}

// A server that accepts one socket, and a caller that says every byte.
class RawCall {
  public:
    explicit RawCall(WebSocket::Options limits, Conversation::Responder responder = {})
        : limits_(std::move(limits)), accepted(std::make_shared<Conversation>(std::move(responder))) {}

    // Sends the first bytes together with the handshake, before any answer has come. The expected
    // Accept value is the one of the sample handshake in RFC 6455, so the request has to carry the
    // sample key.
    RawCall& open(std::string_view first_bytes = "") {
        raw.send(handshake_request("/").append(first_bytes));
        EXPECT_THAT(raw.receive_head(),
                    AllOf(StartsWith("HTTP/1.1 101"), HasSubstr("Accept: s3pPLMBiTxaQ9kYGzzhZRbK+xOo=")));
        return *this;
    }

    // Reads only as many bytes as it expects, which leaves later frames for the next call.
    void expect(const std::string& bytes) { EXPECT_EQ(raw.receive(bytes.size()), bytes); }

  private:
    // The order of the members matters. The listener's handler uses the limits and the
    // conversation, and the raw socket needs the listener's port; on destruction the raw socket
    // goes first and the listener before what its handler uses.
    const WebSocket::Options limits_;
    BlockingPool pool_;

  public:
    const std::shared_ptr<Conversation> accepted;
    net::Server listener{{}, pool_, [this](const net::Request&) {
                             return net::Plan{.handle = [this](const net::Request& request) {
                                 return net::accept_websocket(request, accepted->keeping(limits_));
                             }};
                         }};
    RawSocket raw{listener.port()};
};

TEST(WebSocket, HostileFramesEndTheAcceptingSide) {
    for (const auto& [bytes, cause, code, told] : endings(caller)) {
        RawCall call({.message_limit = 100});
        // The text of exactly 100 bytes must still be delivered, as the limit itself is allowed.
        call.open().raw.send(frame(caller, kText, std::string(100, 'x')) + bytes);
        EXPECT_EQ(call.accepted->receive().size(), 100);
        EXPECT_THAT(call.accepted->wait_for_end(), FieldsAre(cause, code)) << told;
        // The close frame must be everything that was sent after the handshake.
        EXPECT_EQ(call.raw.receive_all(), close_frame(server, told));
    }
}

TEST(WebSocket, HostileFramesEndTheCallingSideThoughTheServerStays) {
    Peer peer;
    BlockingPool pool;
    net::WebSocketClient client(pool);
    // The silence limit is an hour by default, so that an expected end cannot come from silence
    // instead.
    const auto end_after = [&](Reply reply, std::chrono::milliseconds silence = 1h) {
        peer.queue({std::move(reply)});
        return *client.connect({.url = socket_url(peer)}, {.message_limit = 100, .silence_limit = silence})
                    ->wait_for_end();
    };
    for (const auto& [bytes, cause, code, told] : endings(server))
        EXPECT_THAT(end_after(Reply::frames(bytes).then_silence()), FieldsAre(cause, code)) << told;
    // The head announces 50 bytes, but the connection ends after four, which is no orderly close.
    EXPECT_EQ(end_after(Reply::frames(frame_head(server, kText, 50) + "half")).cause, Cause::broken);
    EXPECT_EQ(end_after(Reply::frames("").then_silence(), 50ms).cause, Cause::silence);
}

TEST(WebSocket, DeliversOnlyWholeTextsAndAnswersPings) {
    RawCall call({});
    call.open(frame(caller, kText, "early"));
    // The binary message is neither delivered nor answered, and the ping between the two fragments
    // gets its pong without disturbing the text "ab".
    call.raw.send(frame(caller, kBinary, "\xFF") + frame(caller, 0x01, "a") + frame(caller, kPing, "p") +
                  frame(caller, 0x80, "b"));
    call.expect(frame(server, kPong, "p"));
    EXPECT_EQ(call.accepted->receive(), "early");
    EXPECT_EQ(call.accepted->receive(), "ab");
}

TEST(WebSocket, ALongMessageMayArriveTogetherWithTheHandshake) {
    const std::string text(20'000, 'x');
    RawCall call({});
    EXPECT_TRUE(call.open(frame(caller, kText, text)).accepted->receive() == text);

    Peer peer([&](const KeptRequest& request) {
        auto answer = handshake_answer(request.header("sec-websocket-key"));
        // The head ends with an empty line, so the extra header goes in before its last two
        // characters.
        answer.insert(answer.size() - 2, "Set-Cookie: " + std::string(7000, 'c') + "\r\n");
        return Reply::raw(answer + frame(server, kText, text));
    });
    SocketCaller client;
    EXPECT_TRUE(client.call(socket_url(peer))->receive() == text);
}

TEST(WebSocket, NeitherPingsNorASlowHandlerCountAsSilence) {
    // Both waits outlast the limit of 3 s. The 64 pings with pauses of 50 ms take 3.2 s without
    // any text, and the handler then sleeps for 3.2 s before it answers. Only the real silence
    // after that may end the socket.
    RawCall call({.silence_limit = 3s}, [](WebSocket& socket, const std::string& text) {
        std::this_thread::sleep_for(3200ms);
        return socket.send(text);
    });
    call.open();
    for (int i = 0; i < 64; ++i) {
        call.raw.send(frame(caller, kPing, ""));
        call.expect(frame(server, kPong, ""));
        std::this_thread::sleep_for(50ms);
    }
    call.raw.send(frame(caller, kText, "slow"));
    call.expect(frame(server, kText, "slow"));
    EXPECT_EQ(call.accepted->wait_for_end().cause, Cause::silence);
}

TEST(WebSocket, AHandlerThatThrowsClosesItsSocket) {
    RawCall call({}, [](WebSocket&, const std::string&) -> bool { throw Error("broken"); });
    call.open().raw.send(frame(caller, kText, "x"));
    call.expect(close_frame(server, WebSocket::kInternalError));
    // The raw side sends no close frame of its own, and the end still counts as closed here.
    call.raw.finish();
    EXPECT_THAT(call.accepted->wait_for_end(), FieldsAre(Cause::closed_here, WebSocket::kInternalError));
}

TEST(WebSocket, APeerThatDoesNotReadNeitherFillsTheMemoryNorHoldsUpAStop) {
    RawCall filled({.queue_limit = 4'000'000});
    int sent = 0;
    // Nobody reads, so the texts pile up. The system's buffers take some of them, which is why the
    // test only asks that sending fails before 100 MB and not at an exact count.
    for (filled.open(); sent < 100 && filled.accepted->send(std::string(1'000'000, 'x'));) ++sent;
    EXPECT_LT(sent, 100);
    EXPECT_EQ(filled.accepted->wait_for_end().cause, Cause::not_read);

    RawCall stuck({});
    stuck.open().accepted->send(std::string(50'000'000, 'x'));
    // Waits on another thread while the queue is full. The stop has to wake it with false, or
    // room.get() would hang.
    auto room = std::async(std::launch::async, [&] { return stuck.accepted->socket().wait_for_room(1, {}); });
    const auto begin = std::chrono::steady_clock::now();
    stuck.listener.stop();
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 30s);
    EXPECT_FALSE(room.get());
    EXPECT_EQ(stuck.accepted->wait_for_end().cause, Cause::stopped);
}

TEST(WebSocket, AHandlerThatWaitsForRoomLearnsThatThePeerIsGone) {
    Peer peer(Reply::websocket([](WebSocket& socket, const std::string&) {
        while (socket.wait_for_room(1, {})) socket.send(std::string(1'000'000, 'x'));
        EXPECT_FALSE(socket.send("too late"));
        return true;
    }));
    {
        RawSocket raw(peer.port());
        raw.send(handshake_request("/") + frame(caller, kText, "begin"));
        raw.receive_head();
        // Waits for the first byte of the handler's output, so the connection drops while the
        // handler is sending.
        raw.receive(1);
    }
    EXPECT_EQ(peer.wait_for_socket()->wait_for_end().cause, Cause::broken);
}

TEST(WebSocket, RefusesARequestThatAsksForNone) {
    // Each case spoils one place of a valid handshake: the first occurrence of in_place_of is
    // replaced by text.
    const struct {
        std::string_view in_place_of, text, answer_ends;
    } cases[] = {
        {", Upgrade", "", "Connection header did not include 'upgrade'"},
        {": websocket", ": h2c", "`Upgrade` header did not include 'websocket'"},
        {": 13", ": 8", "`Sec-WebSocket-Version` header did not include '13'"},
        {"-Key", "-Other", "`Sec-WebSocket-Key` header missing"},
        {"HTTP/1.1", "HTTP/1.0", "WebSocket request couldn't be upgraded since no upgrade state was present"},
    };
    Peer peer(Reply::websocket());
    for (const auto& [in_place_of, text, answer_ends] : cases) {
        auto request = handshake_request("/");
        RawSocket raw(peer.port());
        raw.send(request.replace(request.find(in_place_of), in_place_of.size(), text));
        raw.finish();
        EXPECT_THAT(raw.receive_all(), AllOf(StartsWith("HTTP/1.1 4"), EndsWith(std::string(answer_ends))));
    }
}

TEST(WebSocketClient, FailsWithTheKindAndRunsNoHandler) {
    using enum net::Failure;
    Peer peer, gone;
    gone.stop();
    BlockingPool pool;
    net::WebSocketClient client(pool);
    const auto failure = [&](const net::WebSocketClient::Call& call) {
        try {
            // A connection that was never established has no end to report, so this handler
            // running is itself a failure.
            client.connect(call, {.on_end = [](const auto&) { ADD_FAILURE(); }});
        } catch (const net::ClientError& error) {
            return error;
        }
        throw Error("the call succeeded");
    };
    const auto url = socket_url(peer);
    EXPECT_EQ(failure({.url = peer.url()}).kind(), BadRequest);
    EXPECT_EQ(failure({.url = url, .headers = {{"X-Name", "a\r\nX-Other: b"}}}).kind(), BadRequest);
    EXPECT_EQ(failure({.url = url, .headers = {{"X-Long", std::string(70'000, 'x')}}}).kind(), BadRequest);
    EXPECT_EQ(failure({.url = url, .timeout = 0ms}).kind(), TimedOut);
    // The four calls above must fail before a connection is made.
    EXPECT_EQ(peer.connections(), 0);
    EXPECT_EQ(failure({.url = socket_url(gone)}).kind(), Unreachable);

    // One reply is used up per call, so the calls below must keep this order: a refusal by status,
    // an answer for the wrong key, and a head that breaks off.
    peer.queue({Reply::text("who?", 401), Reply::raw(handshake_answer("another key")), Reply::raw("HTTP/1.1 10")});
    const auto refused = failure({.url = url});
    EXPECT_STREQ(refused.what(), "the server did not accept the WebSocket: HTTP 401");
    EXPECT_EQ(refused.head()->status, 401);
    EXPECT_EQ(failure({.url = url}).kind(), CutOff);
    EXPECT_EQ(failure({.url = url}).kind(), Unreachable);

    peer.otherwise(Reply::silence());
    CancelFlag cancel;
    const std::jthread cancelling([&] {
        // Three requests came from the queued replies, so the fourth is the call below. Cancelling
        // only then makes sure that it is already waiting for its answer.
        peer.wait_for_requests(4);
        cancel.raise();
    });
    EXPECT_EQ(failure({.url = url, .timeout = 1h, .cancel = cancel.token()}).kind(), Cancelled);
    EXPECT_EQ(failure({.url = url, .timeout = 50ms}).kind(), TimedOut);
}

}  // namespace
}  // namespace tavro::test
