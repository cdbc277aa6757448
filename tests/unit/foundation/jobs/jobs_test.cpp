#include "jobs/jobs.h"

#include <gmock/gmock.h>

#include <semaphore>

#include "support/space.h"

namespace tavro {
namespace {

using namespace std::chrono_literals;
using test::error_of;

struct Jobs : testing::Test {
    CancelFlag stop;
    BlockingPool pool;
    JobRegistry jobs{pool, stop.token()};
    const JobOwner ana{"default", "ana@example.com"};

    ~Jobs() { stop.raise(); }
    std::shared_ptr<Job> sleeper() {
        return jobs.spawn(ana, "nap", [](auto cancel) -> Json { return sleep_for(cancel, 1h); });
    }
    bool known(const std::shared_ptr<Job>& job) {
        return error_of([&] { jobs.find(job->id(), ana); }).empty();
    }
};

TEST_F(Jobs, ABodyThatThrowsHasFailed) {
    const auto refused = jobs.spawn(ana, "a", [](auto) -> Json { throw Error("no such stream"); });
    const auto broken = jobs.spawn(ana, "b", [](auto) -> Json { throw std::runtime_error("key 0011"); });
    for (int look = 0; look < 2; ++look) {
        EXPECT_EQ(error_of([&] { refused->wait(1h); }), "no such stream");
        EXPECT_EQ(error_of([&] { broken->wait(1h); }), "internal server error");
    }
}

TEST_F(Jobs, NoCallersNameSeesEveryJob) {
    const auto job = sleeper();
    EXPECT_NE(error_of([&] { jobs.find(job->id(), {"default", "*"}); }), "");
}

TEST_F(Jobs, TheOldestFinishedOnesAreForgotten) {
    const auto running = sleeper();
    std::vector<std::shared_ptr<Job>> done;
    const auto finish_one = [&] { done.emplace_back(jobs.spawn(ana, "", [](auto) { return Json(); }))->wait(1h); };
    while (done.size() < 200) finish_one();
    EXPECT_TRUE(known(done[0]));
    finish_one();
    EXPECT_TRUE(known(running));
    EXPECT_FALSE(known(done[49]));
    EXPECT_TRUE(known(done[50]));
}

TEST_F(Jobs, FinishedOnesHoldNoMoreThan64MBTogether) {
    std::vector<std::shared_ptr<Job>> done;
    for (int i = 0; i < 3; ++i)
        done.emplace_back(jobs.spawn(ana, "", [](auto) { return Json(std::string(33 << 20, 'x')); }))->wait(1h);
    EXPECT_FALSE(known(done[0]));
    EXPECT_TRUE(known(done[1]));
}

TEST_F(Jobs, WhoWaitsHearsThatTheServerStops) {
    std::binary_semaphore answered(0);
    // Like a change that is on its way to a provider.
    const auto job = jobs.spawn(ana, "send", [&](auto) {
        answered.acquire();
        return Json();
    });
    stop.raise();
    EXPECT_THAT(job->wait(1h)["note"].text(), testing::HasSubstr("the server is stopping"));
    answered.release();
    job->wait(1h);
}

TEST_F(Jobs, AStopEndsJobsAndWaitsAndStartsNothing) {
    const auto job = sleeper();
    stop.raise();
    job->wait(1h);
    EXPECT_EQ(error_of([&] { sleeper(); }), "the server is stopping: try again when it is back");
    pool.stop();
}

}  // namespace
}  // namespace tavro
