// What callers without a token can and cannot do to the running program.

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/resource.h>

#include <thread>

#include "base/platform.h"
#include "support/eventually.h"
#include "support/raw_socket.h"
#include "support/server.h"

namespace tavro::test {
namespace {

using namespace std::chrono_literals;
using testing::EndsWith;
using testing::StartsWith;

constexpr std::size_t kMegabyte = 1024 * 1024;

std::string head(std::string_view start, std::size_t length) {
    return fmt::format("{} HTTP/1.1\r\nContent-Length: {}\r\n\r\n", start, length);
}

TEST(Strangers, AnUploadLinkIsLookedUpBeforeItsBodyIsRead) {
    ServerProcess server;
    ASSERT_TRUE(server.healthy()) << server.output();
    RawSocket upload(server.port());
    upload.send(head("PUT /upload/default/00", 30 * kMegabyte));
    EXPECT_THAT(upload.receive_all(),
                EndsWith("this upload link is unknown or expired: ask the agent for a new one\"}"));
}

TEST(Strangers, TheirBodiesAreHeldUpTo12MegabytesTogether) {
    ServerProcess server;
    ASSERT_TRUE(server.healthy()) << server.output();
    const auto malformed = [&](const std::string& token, std::size_t size = 1000) {
        return server.send("PUT", "/provision/shop", token, std::string(size, '{')).status;
    };
    std::vector<RawSocket> unfinished;
    const auto hold = [&](std::size_t size) {
        unfinished.emplace_back(server.port()).send(head("POST /mcp", size) + std::string(size - 1, ' '));
    };
    for (int i = 0; i < 5; ++i) hold(2 * kMegabyte);
    EXPECT_EQ(malformed("", 100), 400);
    // The server may let that body go after its answer, so the last one leaves room for it, and for no other.
    hold(2 * kMegabyte - 500);
    // Until the last body has arrived, a probe with a body could take the room that it needs. This one sends none.
    ASSERT_TRUE(eventually([&] {
        RawSocket probe(server.port());
        probe.send(head("POST /mcp", 1000));
        probe.finish();
        return probe.receive_head().starts_with("HTTP/1.1 401");
    }));

    EXPECT_EQ(malformed(""), 401);
    EXPECT_EQ(malformed("wrong"), 401);
    for (const auto& token : {kServiceToken, kAdminToken, kProvisionToken}) EXPECT_EQ(malformed(token), 400);
    EXPECT_EQ(server.send("GET", "/health", "", std::string(100, 'x')).status, 200);
    EXPECT_EQ(server.send("POST", "/mcp", "", std::string(2 * kMegabyte + 1, ' ')).status, 413);

    unfinished.clear();
    EXPECT_TRUE(eventually([&] { return malformed("") == 400; }));
}

TEST(Strangers, TheirLargeHeadsAreHeldUpTo12MegabytesTogether) {
    platform::raise_descriptor_limit();
    ServerProcess server;
    ASSERT_TRUE(server.healthy()) << server.output();
    const std::string large(60'000, 'x');
    const auto status = [&] { return server.send("GET", "/health", "", "", {{"x-large", large}}).status; };
    EXPECT_EQ(status(), 200);
    std::vector<RawSocket> unfinished;
    EXPECT_TRUE(eventually([&] {
        for (int i = 0; i < 10 && unfinished.size() < 600; ++i)
            unfinished.emplace_back(server.port()).send("GET /health HTTP/1.1\r\nx-large: " + large);
        return status() == 431;
    }));
    EXPECT_TRUE(server.healthy());
}

TEST(Strangers, IdleConnectionsBeyondTheSoftLimitLeaveDescriptorsForTheDatabase) {
    rlimit limit;
    ::getrlimit(RLIMIT_NOFILE, &limit);
    limit.rlim_cur = 128;
    ::setrlimit(RLIMIT_NOFILE, &limit);
    ServerProcess server;
    platform::raise_descriptor_limit();
    ASSERT_TRUE(server.healthy()) << server.output();

    std::vector<RawSocket> idle;
    for (int i = 0; i < 200; ++i) idle.emplace_back(server.port());
    idle.back().send("GET /health HTTP/1.1\r\n\r\n");
    EXPECT_THAT(idle.back().receive_head(), StartsWith("HTTP/1.1 200"));
    EXPECT_EQ(server.send("PUT", "/provision/shop", kProvisionToken, "{}").status, 200);
}

TEST(Strangers, NoConnectionHoldsUpAStop) {
    ServerProcess server;
    ASSERT_TRUE(server.healthy()) << server.output();
    RawSocket idle(server.port()), half_head(server.port()), half_body(server.port()), refused(server.port());
    RawSocket slow(server.port());
    half_head.send("GET /health HT");
    half_body.send(head("POST /mcp", 100) + "{");
    slow.send(head("POST /mcp", 2 * kMegabyte));
    const std::jthread sending([&] {
        while (slow.send(std::string(100, ' '))) std::this_thread::sleep_for(10ms);
    });
    // The server lingers on a refused request, and has taken all earlier connections when it answers this one.
    refused.send(head("POST /mcp", 3 * kMegabyte));
    EXPECT_THAT(refused.receive_head(), StartsWith("HTTP/1.1 413"));

    const auto begin = std::chrono::steady_clock::now();
    server.signal(SIGTERM);
    // It takes 0.4 s until the server has left this one, on which it would linger for 5 s.
    while (refused.send(" ")) std::this_thread::sleep_for(10ms);
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 4s);
    EXPECT_EQ(server.wait(), 0) << server.output();
    // The others would keep it for 30 s.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 25s);
}

}  // namespace
}  // namespace tavro::test
