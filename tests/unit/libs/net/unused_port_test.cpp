#include "net/unused_port.h"

#include <gtest/gtest.h>

#include <set>

#include "net/server.h"

namespace tavro::net {
namespace {

// The system picks among some thousand ports at random, so among 500 that were merely closed some would come twice.
TEST(UnusedPort, IsNotHandedOutAgainBeforeItsServerHasStarted) {
    std::set<std::uint16_t> ports;
    for (int i = 0; i < 500; ++i) ASSERT_TRUE(ports.insert(unused_port()).second) << i;
}

TEST(UnusedPort, IsThePreferredOneUnlessSomebodyListensThere) {
    const auto port = unused_port();
    EXPECT_EQ(unused_port(port), port);
    BlockingPool pool;
    const Server server({.port = std::to_string(port)}, pool, [](const Request&) { return Plan{}; });
    EXPECT_NE(unused_port(port), port);
}

}  // namespace
}  // namespace tavro::net
