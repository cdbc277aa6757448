#include "provider/pacing.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/time.h"
#include "support/eventually.h"

namespace tavro {
namespace {

using namespace std::chrono_literals;
using Number = std::optional<std::int64_t>;

const ConnectionKey kKey{"default", "crm", "default"};

TEST(Pacing, ReadsWhatAProviderAnnounces) {
    const std::pair<net::Headers, Number> limits[] = {
        {{{"RateLimit-Limit", " 100, 100;w=60"}}, 100},
        {{{"x-ratelimit-limit", "12x"}}, std::nullopt},
        {{{"x-ratelimit-limit", ""}, {"ratelimit-limit", "5"}}, std::nullopt},
        {{{"x-ratelimit-limit", "\xC3\xA4"}, {"ratelimit-limit", "5"}}, 5},
    };
    for (const auto& [headers, limit] : limits) EXPECT_EQ(rate_limit_headers(headers).limit, limit);

    const auto reset = [](const std::string& text) {
        return rate_limit_headers({{"x-ratelimit-reset", text}}).reset_in_s.value();
    };
    EXPECT_EQ(reset("-5"), 0);
    EXPECT_EQ(reset("1000000000"), 1'000'000'000);
    EXPECT_EQ(reset("1000000001"), 0);
    EXPECT_NEAR(reset(std::to_string(unix_seconds() + 1000)), 1000, 60);

    const auto retry_after = [](const char* text) { return rate_limit_headers({{"retry-after", text}}).retry_after_s; };
    EXPECT_EQ(retry_after("+7"), 7U);
    EXPECT_EQ(retry_after("18446744073709551615"), 1'000'000'000U) << "as a duration it would be negative";
    for (const char* text : {"", "-1", "1.5", "soon", "06 Nov 1994 08:49:37 XYZ"})
        EXPECT_EQ(retry_after(text), std::nullopt) << text;
    EXPECT_EQ(retry_after("Sun, 06 Nov 1994 08:49:37 GMT"), 0U);
    for (const char* text : {"Fri, 01 Jan 2100 00:00:00 GMT", "31 Dec 2099 22:30 -0130"})
        EXPECT_NEAR(retry_after(text).value(), 4'102'444'800 - unix_seconds(), 60) << text;
}

TEST(Pacing, ReckonsTimesByTheClockOfTheProvider) {
    const auto announced = rate_limit_headers({{"date", "Sun, 06 Nov 1994 08:49:37 GMT"},
                                               {"retry-after", "Sun, 06 Nov 1994 08:50:07 GMT"},
                                               {"x-ratelimit-reset", std::to_string(4'000'000'000)}});
    EXPECT_EQ(announced.retry_after_s, 30U);
    EXPECT_EQ(announced.reset_in_s, 4'000'000'000 - 784'111'777);
}

TEST(Pacing, DoublesTheDelayUpToHalfAMinute) {
    const std::tuple<std::chrono::milliseconds, int, double> delays[] = {
        {100ms, 0, 100}, {100ms, 3, 800}, {100ms, 9, 6400}, {500ms, 9, 30'000}, {30s, 6, 30'000}};
    for (const auto& [first, index, middle] : delays)
        EXPECT_NEAR(net_backoff_ms(first, index, std::nullopt).count(), middle, middle / 4) << index;
    EXPECT_EQ(net_backoff_ms(100ms, 0, 45), 45s);
}

TEST(Pacing, GivesParallelCallsOneSlotEach) {
    Pacing pacing;
    const auto start = std::chrono::steady_clock::now();
    {
        std::vector<std::jthread> callers;
        for (int i = 0; i < 4; ++i) callers.emplace_back([&] { EXPECT_TRUE(pacing.net_pace(kKey, "ana", 1200, {})); });
    }
    EXPECT_GE(std::chrono::steady_clock::now() - start, 150ms);
}

// Ana has many calls at once. Nobody goes before all have come, and then one each 200 ms, in which also a thread of a
// busy machine gets to its next call.
struct Turns : testing::Test {
    static constexpr int kRate = 300;
    Pacing pacing;
    std::atomic<int> served = 0;
    CancelFlag over;
    std::vector<std::jthread> calls_of_ana;

    Turns() {
        pacing.net_record_answer(kKey, 200, {.remaining = 0, .reset_in_s = 1});
        for (int i = 0; i < 30; ++i)
            calls_of_ana.emplace_back([&] { served += pacing.net_pace(kKey, "ana", kRate, over.token()); });
    }
    ~Turns() override { over.raise(); }
    void call(const std::string& person, const std::string& sender = {}) {
        served += pacing.net_pace(kKey, person, kRate, {}, sender);
    }
};

TEST_F(Turns, AreTakenByPeople) {
    {
        std::vector<std::jthread> calls_of_bo;
        for (int i = 0; i < 3; ++i) calls_of_bo.emplace_back([&] { call("bo"); });
    }
    EXPECT_LE(served, 12);
}

// The sender has one call at a time, so whatever holds up Ana's changes holds up Bo's too.
TEST_F(Turns, OfAPersonOrTheSenderServeWhatIsSentForThePerson) {
    for (int i = 0; i < 4; ++i)
        for (const auto* person : {"ana", "bo"}) call(person, "outbox");
    EXPECT_LE(served, 15);
}

TEST(Pacing, ANewRateHoldsForThoseWhoWait) {
    Pacing pacing;
    ASSERT_TRUE(pacing.net_pace(kKey, "ana", 1, {}));
    const auto start = std::chrono::steady_clock::now();
    std::atomic<bool> is_served = false;
    const std::jthread waiting([&] { is_served = pacing.net_pace(kKey, "ana", 1, {}); });
    // Nobody knows when Ana begins to wait. A call that is cancelled brings its rate too.
    CancelFlag cancelled;
    cancelled.raise();
    EXPECT_TRUE(test::eventually([&] { return pacing.net_pace(kKey, "bo", 600, cancelled.token()) || is_served; }));
    EXPECT_LT(std::chrono::steady_clock::now() - start, 30s);
}

TEST(Pacing, WhoeverLeavesGivesTheirSlotToTheOthers) {
    Pacing pacing;
    // So Ana's calls are next.
    ASSERT_TRUE(pacing.net_pace(kKey, "bo", 120, {}));
    // Nobody goes before they have left.
    const auto start = std::chrono::steady_clock::now();
    pacing.net_record_answer(kKey, 200, {.remaining = 0, .reset_in_s = 3});
    CancelFlag left;
    {
        std::vector<std::jthread> callers;
        for (int i = 0; i < 40; ++i)
            callers.emplace_back([&] { EXPECT_FALSE(pacing.net_pace(kKey, "ana", 120, left.token())); });
        callers.emplace_back([&] { EXPECT_TRUE(pacing.net_pace(kKey, "bo", 120, {})); });
        std::this_thread::sleep_for(100ms);
        left.raise();
    }
    EXPECT_TRUE(pacing.net_pace(kKey, "ana", 120, {}));
    const auto waited = std::chrono::steady_clock::now() - start;
    EXPECT_GE(waited, 3500ms) << "the rate still holds";
    EXPECT_LT(waited, 15s);
}

TEST(Pacing, BlocksOneConnectionWhileAShortWindowIsUsedUp) {
    Pacing pacing;
    const ConnectionKey elsewhere{"other", "crm", "default"};
    const auto start = std::chrono::steady_clock::now();
    pacing.net_record_answer(kKey, 429, {.limit = 9, .remaining = 0, .reset_in_s = 1});
    pacing.net_record_answer(kKey, std::nullopt, {});
    pacing.net_record_answer(elsewhere, 200, {.remaining = 0, .reset_in_s = 31});
    pacing.net_record_answer(elsewhere, 200, {.remaining = 1, .reset_in_s = 30});
    EXPECT_TRUE(pacing.net_pace(elsewhere, "ana", 0, {}));
    EXPECT_EQ(pacing.net_stats_snapshot(elsewhere).waited_ms, 0);
    EXPECT_TRUE(pacing.net_pace(kKey, "ana", 0, {}));
    EXPECT_GE(std::chrono::steady_clock::now() - start, 1s);

    const auto stats = pacing.net_stats_snapshot(kKey);
    EXPECT_EQ(std::tuple(stats.requests, stats.rate_limited, stats.limit), std::tuple(2, 1, Number(9)));
}

}  // namespace
}  // namespace tavro
