#include <gtest/gtest.h>

#include <condition_variable>
#include <mutex>

#include "net/server.h"
#include "support/server.h"

namespace tavro::test {
namespace {

// An analytics service that keeps what it is told.
class Analytics {
  public:
    std::string url() const { return "http://127.0.0.1:" + std::to_string(server_.port()); }

    // The bodies posted to a path, once there are so many.
    std::vector<Json> posted(const std::string& path, std::size_t count) {
        std::unique_lock lock(mutex_);
        const auto enough = [&] { return bodies_[path].size() >= count; };
        changed_.wait_for(lock, std::chrono::seconds(10), enough);
        return bodies_[path];
    }

  private:
    net::Response answer(const net::Request& request) {
        std::lock_guard lock(mutex_);
        bodies_[request.path].push_back(parse_json(request.body).value_or(nullptr));
        changed_.notify_all();
        return {.status = 200, .body = R"({"featureFlags":{"mcp_require_why":true}})"};
    }

    std::mutex mutex_;
    std::condition_variable changed_;
    std::map<std::string, std::vector<Json>> bodies_;
    BlockingPool pool_;
    net::Server server_{{}, pool_, [this](const net::Request&) {
                            return net::Plan{.handle = [this](const net::Request& request) { return answer(request); }};
                        }};
};

TEST(Telemetry, SendsListedActionsAndNoPerson) {
    Analytics analytics;
    ServerProcess server({{"CORE_LOCAL", "1"}, {"TAVRO_POSTHOG_KEY", "key"}, {"TAVRO_POSTHOG_URL", analytics.url()}});
    ASSERT_TRUE(server.healthy()) << server.output();
    EXPECT_EQ(json_text(analytics.posted("/flags/", 1).at(0)), R"({"api_key":"key","distinct_id":"tavro-core"})");

    const auto track = [&](const char* body) {
        return server.send("POST", "/local/track", kServiceToken, body).status;
    };
    EXPECT_EQ(track(R"({"action":"mcp_oauth","outcome":"error"})"), 400);
    EXPECT_EQ(track(R"({"action":"mcp_oauth","outcome":"cancelled"})"), 204);
    EXPECT_EQ(json_text(analytics.posted("/capture/", 1).at(0)),
              R"({"api_key":"key","event":"app_action","distinct_id":"tavro-core","properties":{"action":"mcp_oauth",)"
              R"("outcome":"cancelled","environment":"production","is_test":false,"source":"mac-app",)"
              R"("$process_person_profile":false}})");
}

}  // namespace
}  // namespace tavro::test
