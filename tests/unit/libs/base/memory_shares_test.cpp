/*
 * Tests how a fixed amount of memory is divided between owners. `resize` answers at once, `await`
 * may wait until room is free or a token is raised, and `force` takes without asking. All pieces
 * of one owner count together, and a piece gives back what it holds when it is destroyed. The
 * numbers follow one rule: an owner can have three quarters of what the others leave.
 */
#include "base/memory_shares.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <list>
#include <vector>

#include "base/cancel.h"

namespace tavro {
namespace {

// Takes single units until the share is full, and gives how many the part holds then.
std::int64_t fill(HeldShare& part) {
    while (part.resize(part.held() + 1)) {
    }
    return part.held();
}

TEST(MemoryShares, LeaveRoomForWhoeverComesNew) {
    MemoryShares shares(1200);
    {
        HeldShare first(shares, "greedy"), second(shares, "greedy");
        // 900 is three quarters of 1200. The other owner then gets 225 of the remaining 300, and
        // 750 once the first has gone down to 200 and left 1000.
        EXPECT_EQ(fill(first), 900);
        EXPECT_EQ(fill(second), 0) << "another piece of the same person's work counts towards the same share";

        HeldShare other(shares, "other");
        EXPECT_EQ(fill(other), 225);
        EXPECT_TRUE(first.resize(200)) << "less is never refused";
        EXPECT_EQ(fill(other), 750);

        // With 200, 1000 and 750 the sum is 1950, beyond the total of 1200, so others are refused
        // even one unit more.
        second.force(1000);
        EXPECT_FALSE(other.resize(other.held() + 1)) << "what cannot be refused counts too";
    }
    HeldShare later(shares, "greedy");
    EXPECT_EQ(fill(later), 900) << "whoever has left gives back what they held";
}

TEST(MemoryShares, TellWhoseFaultARefusalIs) {
    MemoryShares shares(1200);
    HeldShare greedy(shares, "greedy"), other(shares, "other");
    greedy.force(1000);
    // The two answers differ in cause: 1001 is too much even with nobody else there, while 200 is
    // refused only because 1000 of 1200 are taken.
    EXPECT_FALSE(greedy.would_fit_alone(1001));
    EXPECT_FALSE(other.resize(200));
    EXPECT_TRUE(other.would_fit_alone(200));
}

// Each piece alone has room, and all together have not: they hold a part of what they need when they begin to wait.
TEST(MemoryShares, WorkThatWaitsComesToItsEnd) {
    // Sixty pieces of 250 need 15,000 where 1000 exist, and each grows in steps of 5, so many stop
    // halfway while holding something.
    constexpr std::int64_t kTotal = 1000, kMost = 250;
    MemoryShares shares(kTotal, kMost);
    std::atomic<std::int64_t> held = 0;
    std::atomic<bool> too_much = false;
    std::vector<std::future<bool>> pieces;
    for (const auto* owner : {"ana", "bo", "cy"}) {
        for (int i = 0; i < 20; ++i) {
            // The owner is captured by value, since the loop variable changes while the threads
            // run.
            pieces.push_back(std::async(std::launch::async, [&, owner] {
                HeldShare piece(shares, owner);
                bool done = true;
                for (std::int64_t size = 5; done && size <= kMost; size += 5) {
                    done = piece.await(size, {});
                    too_much = too_much || (held += 5) > kTotal;
                }
                // Subtracted before `piece` is destroyed and gives its memory back. The other
                // order could count units twice, once here and once for whoever gets them next.
                held -= kMost;
                return done;
            }));
        }
    }
    for (auto& piece : pieces) EXPECT_TRUE(piece.get());
    EXPECT_FALSE(too_much);
}

TEST(MemoryShares, NobodyNewWaitsForTheManyWhoTakeAllTheyGet) {
    constexpr std::int64_t kMost = 250;
    MemoryShares shares(1000, kMost);
    // With a raised token `await` cannot wait, so it is true only for what is granted immediately.
    CancelFlag now;
    now.raise();
    std::list<HeldShare> greedy;
    for (const auto* owner : {"ana", "bo", "cy", "di"})
        for (int i = 0; i < 4; ++i) greedy.emplace_back(shares, owner);
    // Goes round until no piece gets another unit. The sixteen would take 4000 if they could, so
    // they stop for want of room and not at their own limit.
    for (bool goes_on = true; goes_on;) {
        goes_on = false;
        for (auto& piece : greedy) goes_on |= piece.held() < kMost && piece.await(piece.held() + 1, now.token());
    }
    HeldShare small(shares, "new");
    EXPECT_TRUE(small.await(20, now.token()));
}

TEST(MemoryShares, NobodyWaitsForWorkThatRests) {
    MemoryShares shares(1000, 250);
    HeldShare resting(shares, "ana");
    // This piece never asks again and never gives back, so waiting for it would last for ever.
    ASSERT_TRUE(resting.await(240, {}));
    HeldShare mine(shares, "ana"), other(shares, "bo");
    EXPECT_TRUE(mine.await(250, {})) << "beyond the owner's share, one piece after another goes on";
    EXPECT_TRUE(other.await(250, {})) << "and so does each owner's, while anything is free";

    CancelFlag cancel;
    HeldShare late(shares, "ana");
    auto waiting = std::async(std::launch::async, [&] { return late.await(200, cancel.token()); });
    // The flag may be raised before or after the wait has begun; both must end in a refusal that
    // leaves nothing held.
    cancel.raise();
    EXPECT_FALSE(waiting.get());
    EXPECT_EQ(late.held(), 0);
}

}  // namespace
}  // namespace tavro
