#include <gmock/gmock.h>

#include <future>

#include "base/cancel.h"
#include "hub/browser_calls.h"
#include "net/server.h"
#include "support/companion.h"
#include "support/eventually.h"
#include "support/space.h"

namespace tavro::test {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;
using testing::StartsWith;

// A hub with limits of the test's choice, at which every caller is the person "ana".
struct HubOnLoopback {
    explicit HubOnLoopback(BrowserHub::Limits limits) : hub({}, limits) {}

    net::Plan plan() {
        return {.handle = [this](const net::Request& request) {
            return net::accept_websocket(request, hub.companion_socket("ana", [] { return "default"; }));
        }};
    }
    std::string address() const { return "http://127.0.0.1:" + std::to_string(server.port()); }
    std::string fetch_error(std::stop_token cancel = {}) {
        const BrowserRequest request{.method = "GET", .url = net::Url::parse("https://a.b").value(), .in_tab = true};
        return error_of([&] { browser_fetch(hub, "ana", request, cancel); });
    }

    BrowserHub hub;
    BlockingPool pool;
    net::Server server{{}, pool, [this](const net::Request&) { return plan(); }};
};

TEST(HubLimits, ASilentCompanionIsDisconnected) {
    HubOnLoopback local({.silence = 200ms});
    SocketCaller caller;
    caller.call(local.address())->wait_for_end();
    EXPECT_TRUE(eventually([&] { return !local.hub.hub_has_browser("ana"); }));
    EXPECT_TRUE(local.hub.hub_status("ana")["last_seen"].is_number());
}

TEST(HubLimits, ACallWithoutAnAnswerEndsAndItsLateReplyIsIgnored) {
    HubOnLoopback local({.fetch = 50ms});
    Companion browser(local.address());
    EXPECT_THAT(local.fetch_error(), StartsWith("the browser did not answer in time"));
    browser.tell({{"t", "fetched"}, {"id", browser.receive()["id"]}, {"status", 200}});
    EXPECT_THAT(error_of([&] { browser_run(local.hub, "ana", {.limit = 50ms}, {}); }),
                StartsWith("the page did not answer in time"));
}

TEST(HubLimits, ACancelEndsACallAtOnce) {
    HubOnLoopback local({.fetch = 1h});
    Companion browser(local.address());
    CancelFlag cancel;
    auto error = std::async(std::launch::async, [&] { return local.fetch_error(cancel.token()); });
    browser.receive();
    cancel.raise();
    EXPECT_EQ(error.get(), "cancelled");
}

struct StatusWait : testing::Test {
    std::optional<LearnSessions> sessions;
    std::string id;
    std::future<LearnSession> news;

    void begin(LearnSessions::Waits waits) {
        id = sessions.emplace(waits).add("ana", {.phase = LearnPhase::recording});
        news = std::async(std::launch::async, [this] { return sessions->wait_for_news("ana", id, {}); });
    }
    void tell(const char* members) {
        Json message = parse_json(members).value();
        message["session"] = id;
        sessions->take_message("ana", message);
    }
    bool ends_within(std::chrono::milliseconds time) { return news.wait_for(time) == std::future_status::ready; }
};

TEST_F(StatusWait, EndsByItselfWhenNothingHappens) {
    begin({.longest = 50ms});
    EXPECT_TRUE(ends_within(30s));
}

TEST_F(StatusWait, OutlastsChangesWithoutAGestureAndEndsWithThePhase) {
    begin({.longest = 1min, .settling = 1ms});
    for (const char* change : {R"({"t":"rec","calls":[{}]})", R"({"t":"phase","phase":"waiting_grant"})",
                               R"({"t":"phase","phase":"paused"})"}) {
        tell(change);
        EXPECT_FALSE(ends_within(30ms)) << change;
    }
    tell(R"({"t":"phase","phase":"done"})");
    EXPECT_TRUE(ends_within(30s));
}

TEST_F(StatusWait, EndsOnlyWhenNewGesturesHaveSettled) {
    begin({.longest = 1min, .settling = 100ms});
    const auto told = steady_clock::now();
    tell(R"({"t":"rec","events":[{}]})");
    EXPECT_TRUE(ends_within(30s));
    EXPECT_GE(steady_clock::now() - told, 100ms);
}

}  // namespace
}  // namespace tavro::test
