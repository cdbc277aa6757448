#include <gtest/gtest.h>
#include <signal.h>

#include "support/eventually.h"
#include "support/peer.h"
#include "support/server.h"

namespace tavro::test {
namespace {

TEST(Telemetry, SendsListedActionsAndNoPerson) {
    Peer analytics(Reply::json({{"featureFlags", {{"mcp_require_why", true}}}}));
    ServerProcess server({{"CORE_LOCAL", "1"}, {"TAVRO_POSTHOG_KEY", "key"}, {"TAVRO_POSTHOG_URL", analytics.url()}});
    ASSERT_TRUE(server.healthy()) << server.output();
    EXPECT_EQ(analytics.wait_for_requests(1, "/flags/").at(0).body, R"({"api_key":"key","distinct_id":"tavro-core"})");

    const auto track = [&](const char* body) {
        return server.send("POST", "/local/track", kServiceToken, body).status;
    };
    EXPECT_EQ(track(R"({"action":"mcp_oauth","outcome":"error"})"), 400);
    EXPECT_EQ(track(R"({"action":"mcp_oauth","outcome":"cancelled"})"), 204);
    EXPECT_EQ(analytics.wait_for_requests(1, "/capture/").at(0).body,
              R"({"api_key":"key","event":"app_action","distinct_id":"tavro-core","properties":{"action":"mcp_oauth",)"
              R"("outcome":"cancelled","environment":"production","is_test":false,"source":"mac-app",)"
              R"("$process_person_profile":false}})");
}

TEST(Telemetry, AStopDoesNotWaitForASilentService) {
    Peer analytics(Reply::silence());
    ServerProcess server({{"TAVRO_POSTHOG_KEY", "key"}, {"TAVRO_POSTHOG_URL", analytics.url()}});
    ASSERT_TRUE(server.healthy()) << server.output();
    server.send("POST", "/admin/track", kAdminToken, R"({"action":"console_open"})");
    const auto asked = analytics.wait_for_requests(1, "/capture/").at(0);
    server.signal(SIGTERM);
    EXPECT_TRUE(eventually([&] { return asked.abandoned.stop_requested(); }));
    // The request's own time-out is 5 seconds.
    EXPECT_LT(std::chrono::steady_clock::now() - asked.arrived, std::chrono::milliseconds(4500));
    EXPECT_EQ(server.wait(), 0) << server.output();
}

}  // namespace
}  // namespace tavro::test
