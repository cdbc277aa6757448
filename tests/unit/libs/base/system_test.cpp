/*
 * Covers what the program builds on the system: cancelling, a pool of threads, replacing files and
 * running child processes. Several tests depend on timing, so they wait for a state to be reached
 * and use latches, flags or promises to order the threads.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>

#include <atomic>
#include <future>
#include <latch>

#include "base/blocking_pool.h"
#include "base/cancel.h"
#include "base/files.h"
#include "base/process.h"
#include "base/thread.h"
#include "support/eventually.h"
#include "support/space.h"

namespace tavro {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

TEST(CancelFlag, EndsTheSleepOfWhatFollowsIt) {
    // Both jobs follow the server. Raising one reaches neither the server nor its sibling, while
    // raising the server reaches all that follow it, even a flag made later.
    CancelFlag server, job(server.token()), other_job(server.token());
    other_job.raise();
    EXPECT_FALSE(server.raised());
    EXPECT_TRUE(sleep_for(job.token(), 1ms));

    bool slept = true;
    // The longest possible duration would overflow if it were simply added to the present time.
    Thread sleeper([&] { slept = sleep_for(job.token(), std::chrono::milliseconds::max()); });
    server.raise();
    sleeper.join();
    EXPECT_FALSE(slept);
    EXPECT_TRUE(CancelFlag(server.token()).raised());
}

TEST(BlockingPool, AStopOutlastsTheThreadLocalValuesOfItsThreads) {
    struct SlowToFree {
        std::atomic<int>& freed;
        ~SlowToFree() {
            if (sleep_for({}, 50ms)) ++freed;
        }
    };
    std::atomic<int> freed = 0;
    // Three tasks and the test itself make four. No task can end before all have started, so they
    // occupy three different threads and each has a value to free.
    std::latch all_run(4);
    BlockingPool pool;
    for (int i = 0; i < 3; ++i) {
        pool.post([&] {
            thread_local SlowToFree value{freed};
            all_run.arrive_and_wait();
        });
    }
    all_run.arrive_and_wait();
    // Thread-local values are freed after the last task of a thread, here 50 ms later, so the stop
    // must join the threads and not only wait for the tasks.
    pool.stop();
    EXPECT_EQ(freed, 3);
}

TEST(BlockingPool, AFullShareLeavesThreadsToOthers) {
    BlockingPool pool(12);
    const PoolShares ana = {{"ana"}}, bo = {{"bo"}}, provider = {{"calls"}, {"provider", 2}};
    CancelFlag release;
    std::atomic<int> waiting = 0, ended = 0;
    const auto post = [&](const PoolShares& shares, int count) {
        while (count-- > 0)
            pool.post(
                [&] {
                    ++waiting;
                    static_cast<void>(sleep_for(release.token(), 1h));
                    ++ended;
                },
                shares);
    };
    // First the number has to be reached, then it has to hold for 20 ms, which shows that no
    // further task starts.
    const auto most = [&](int expected) {
        return test::eventually([&] { return waiting == expected; }) && sleep_for({}, 20ms) && waiting == expected;
    };
    // Of 12 threads one share gets at most half, so 6 of the 20 run. The provider's own limit of 2
    // brings the sum to 8, and Bo's single task to 9. After the release all 20 + 20 + 1 = 41 end.
    post(ana, 20);
    EXPECT_TRUE(most(6));
    post(provider, 20);
    EXPECT_TRUE(most(8));
    post(bo, 1);
    EXPECT_TRUE(most(9));
    release.raise();
    EXPECT_TRUE(test::eventually([&] { return ended == 41; }));
}

TEST(Files, AFileIsReplacedAsAWholeOrNotAtAll) {
    test::TempFolder folder;
    const auto file = folder.path() / "secret";
    write_file(file, "old", 0644);
    // The temporary object is destroyed without being put in place, so the half-written text
    // disappears.
    TemporaryFile(file).append("half");
    EXPECT_EQ(read_file(file), "old");
    write_file(file, "new");
    EXPECT_EQ(read_file(file), "new");
    // The mode comes from the second write, not from the 0644 of the file that it replaced.
    EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);

    fs::create_directories(folder.path() / "taken" / "inside");
    EXPECT_THAT(test::error_of([&] { write_file(folder.path() / "taken", "x"); }), testing::StartsWith("cannot write"));
    // Only "secret" and "taken" are left: the failed write has removed its temporary file.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 2);
}

TEST(Child, GetsItsOwnEnvironmentAndNoneOfOurDescriptors) {
    // F_DUPFD gives a descriptor that stays open across exec, so the child would inherit it unless
    // it is closed on purpose.
    const Descriptor ours(::fcntl(STDERR_FILENO, F_DUPFD, 77));
    Child child({.arguments = {"sh", "-c", "echo $ONLY$HOME; test -e /dev/fd/77"},
                 .environment = Environment{{"ONLY", "this"}},
                 .pipe_output = true});
    EXPECT_EQ(child.exchange(""), "this\n");
    // The status is that of `test -e`, and 1 means that the descriptor does not exist there.
    EXPECT_EQ(child.wait(), 1);
}

TEST(Child, EndsByASignalThatWeBlock) {
    // A thread of its own keeps the blocked signals away from later tests. A signal mask is
    // inherited through fork and exec, so without a reset in the child SIGTERM would stay pending
    // and the sleep would go on.
    Thread([] {
        sigset_t all;
        sigfillset(&all);
        pthread_sigmask(SIG_BLOCK, &all, nullptr);
        Child child({.arguments = {"sleep", "1000"}});
        EXPECT_EQ(child.wait_for(5ms), std::nullopt);
        child.terminate();
        EXPECT_EQ(child.wait_for(60s), 128 + SIGTERM);
    }).join();
}

TEST(Child, IsAlwaysReaped) {
    const pid_t dropped = Child({.arguments = {"sleep", "1000"}}).pid();
    // Signal 0 only asks whether the process exists. One that has ended but was not waited for
    // still does, so -1 shows that it was reaped.
    EXPECT_EQ(::kill(dropped, 0), -1);

    test::TempFolder folder;
    const auto file = (folder.path() / "pid").string();
    std::promise<int> ended;
    // The script writes its process id under another name and moves it, so the loop below never
    // reads an incomplete number.
    start_detached({"sh", "-c", "echo $$ >$0.new; mv $0.new $0; exit 3", file}, {{"PATH", "/usr/bin:/bin"}},
                   [&](int status) { ended.set_value(status); });
    EXPECT_EQ(ended.get_future().get(), 3);
    while (!fs::exists(file) || ::kill(std::stoi(read_file(file)), 0) == 0) (void)sleep_for({}, 1ms);
    // A program that cannot be started is reported by an exception at once, not through the
    // callback.
    EXPECT_EQ(test::error_of([] { start_detached({"no-such-program"}, {}, {}); }), "No such file or directory");
}

TEST(Child, TakesMoreInputThanAPipeHolds) {
    // 4 MiB are far more than a pipe holds. `cat` writes while it reads, so sending all the input
    // before taking any output would leave both sides waiting.
    const std::string input(4 << 20, 'x');
    EXPECT_EQ(run_process({"cat"}, input).output.size(), input.size());
}

}  // namespace
}  // namespace tavro
