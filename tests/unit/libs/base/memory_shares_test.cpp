#include "base/memory_shares.h"

#include <gtest/gtest.h>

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
        EXPECT_EQ(fill(first), 600);
        EXPECT_EQ(fill(second), 0) << "another piece of the same person's work counts towards the same share";

        HeldShare other(shares, "other");
        EXPECT_EQ(fill(other), 300);
        EXPECT_TRUE(first.resize(200)) << "less is never refused";
        EXPECT_EQ(fill(other), 500);

        second.force(1000);
        EXPECT_FALSE(other.resize(other.held() + 1)) << "what cannot be refused counts too";
    }
    HeldShare later(shares, "greedy");
    EXPECT_EQ(fill(later), 600) << "whoever has left gives back what they held";
}

TEST(MemoryShares, TellWhoseFaultARefusalIs) {
    MemoryShares shares(1200);
    HeldShare greedy(shares, "greedy"), other(shares, "other");
    greedy.force(1000);
    EXPECT_FALSE(greedy.would_fit_alone(1001));
    EXPECT_FALSE(other.resize(200));
    EXPECT_TRUE(other.would_fit_alone(200));
}

}  // namespace
}  // namespace tavro
