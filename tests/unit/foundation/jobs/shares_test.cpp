#include "jobs/shares.h"

#include <gtest/gtest.h>

#include <atomic>

#include "base/cancel.h"
#include "support/eventually.h"

namespace tavro {
namespace {

TEST(Shares, SeveralPeopleWhoseProvidersHangLeaveThreadsToOthers) {
    CancelFlag release;
    std::atomic<int> answered = 0;
    BlockingPool pool(128);
    for (const auto* person : {"ana", "bo", "cy"})
        for (const auto* connector : {"crm", "shop", "mail"})
            for (int i = 0; i < 100; ++i)
                pool.post([&] { static_cast<void>(sleep_for(release.token(), std::chrono::hours(1))); },
                          waiting_shares("default", person, connector));
    const auto answer = [&] { ++answered; };
    pool.post(answer, waiting_shares("default", "dan", "bank"));
    pool.post(answer, job_shares("default", "ana", "crm"));
    EXPECT_TRUE(test::eventually([&] { return answered == 2; }));
    release.raise();
}

}  // namespace
}  // namespace tavro
