#include <gtest/gtest.h>

#include <sys/socket.h>

#include <array>
#include <cstring>

#include "core/loopback.h"
#include "support/peer.h"
#include "support/raw_socket.h"
#include "support/space.h"

namespace tavro::test {
namespace {

using namespace std::chrono_literals;

desktop::loopback::JsonAnswer call(const auto& peer, std::chrono::milliseconds timeout = 30s,
                                   const std::optional<Json>& body = {}) {
    return desktop::loopback::http_json(
        {static_cast<std::uint16_t>(peer.port()), "POST", "/local/x?a=b", "secret", body, timeout});
}

TEST(Loopback, SendsTheTokenWithACallAndNotWithAProbe) {
    const Peer server(Reply::json({{"ok", true}}));
    call(server, 30s, Json{{"name", "é"}});
    EXPECT_TRUE(desktop::loopback::health(server.port(), 30s));

    const auto requests = server.requests();
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_EQ(requests[0].header("authorization"), "Bearer secret");
    EXPECT_EQ(requests[0].body, R"({"name":"é"})");
    EXPECT_EQ(requests[1].header("authorization"), "");
}

TEST(Loopback, ReadsAnswersByHand) {
    const struct {
        std::string answer;
        std::string outcome;
        bool healthy;
    } cases[] = {
        {"HTTP/1.1 200 OK\r\nA: b\r\n\r\n \n{\"a\":1}\n", R"(200 {"a":1})", true},
        {"HTTP/1.0 204 No Content\r\n\r\n", "204 null", false},
        {"HTTP/1.0 200 OK\r\n\r\n<html>", "200 null", false},
        {"HTTP/1.0 200 OK\r\n\r\n[1,\r\n\r\n2]", "200 null", false},
        {"HTTP/1.0 503 Busy\r\n\r\n{}", "503 {}", false},
        {"HTTP/1.0 +200 OK\r\n\r\n{}", "200 {}", false},
        {"HTTP/2 200\r\n\r\n{}", "200 {}", false},
        {"HTTP/1.0 65736 OK\r\n\r\n{}", "unreadable server response", false},
        {"", "unreadable server response", false},
        {"HTTP/1.0 200 OK\r\n\r\n\"\xff\"", std::strerror(EILSEQ), false},
    };
    for (const auto& [answer, outcome, healthy] : cases) {
        const RawServer server([&](const Descriptor& socket) {
            std::array<char, 4096> request;
            ::recv(socket.number(), request.data(), request.size(), 0);
            ::send(socket.number(), answer.data(), answer.size(), MSG_NOSIGNAL);
        });
        std::string seen;
        const auto failure = error_of([&] {
            const auto [status, value] = call(server);
            seen = std::to_string(status) + " " + json_text(value);
        });
        EXPECT_EQ(seen + failure, outcome) << answer;
        EXPECT_EQ(desktop::loopback::health(server.port(), 30s).has_value(), healthy) << answer;
    }
}

TEST(Loopback, ASilentServerIsBusyAndAMissingOneRefuses) {
    Peer server(Reply::silence());
    EXPECT_EQ(error_of([&] { call(server, 1s); }),
              "The engine did not answer within 1 s: it is busy (a large workspace, or a connector running). Try again "
              "in a moment; your data is not affected.");
    EXPECT_FALSE(desktop::loopback::health(server.port(), 50ms));
    server.stop();
    EXPECT_EQ(error_of([&] { call(server); }), "Connection refused");
}

}  // namespace
}  // namespace tavro::test
