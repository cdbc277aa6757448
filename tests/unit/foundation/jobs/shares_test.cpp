#include "jobs/shares.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>

#include "base/cancel.h"
#include "support/eventually.h"

namespace tavro {
namespace {

struct Shares : testing::Test {
    // Jobs that go on until the end of the test.
    void hang(int count, const PoolShares& shares) {
        while (count-- > 0)
            pool.post([&] { static_cast<void>(sleep_for(release.token(), std::chrono::hours(1))); }, shares);
    }
    bool begins(const PoolShares& shares) {
        const auto begun = std::make_shared<std::atomic<bool>>(false);
        pool.post([begun] { *begun = true; }, shares);
        return test::eventually([&] { return begun->load(); });
    }
    ~Shares() override { release.raise(); }

    CancelFlag release;
    BlockingPool pool{128};
};

TEST_F(Shares, SeveralPeopleWhoseProvidersHangLeaveThreadsToOthers) {
    for (const auto* person : {"ana", "bo", "cy"})
        for (const auto* connector : {"crm", "shop", "mail"}) hang(100, waiting_shares("default", person, connector));
    EXPECT_TRUE(begins(waiting_shares("default", "dan", "bank")));
    EXPECT_TRUE(begins(job_shares("default", "ana", "crm")));
}

TEST_F(Shares, OneClientsReadsLeaveThreadsToThePersonsOthersAndToOtherPeople) {
    using enum Asking;
    for (const auto* client : {"first", "second", "third"}) {
        EXPECT_TRUE(begins(request_shares(agent, "ana", client)));
        hang(300, request_shares(agent, "ana", client));
    }
    EXPECT_TRUE(begins(request_shares(page, "ana", "")));
    EXPECT_TRUE(begins(request_shares(agent, "bo", "first")));
}

}  // namespace
}  // namespace tavro
