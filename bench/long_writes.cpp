// What others lose while a workspace has long work: a write during a refresh, and writes beside reads that never end.

#include <algorithm>
#include <thread>

#include "bench.h"
#include "defs/views.h"
#include "support/space.h"

namespace tavro::bench {

namespace {

// Times small inserts into one table while a view of kRows rows is refreshed beside them, then
// lets readers and writers run against each other and prints how large the "-wal" file became.
// Each measurement builds a space of its own, so neither sees the other's data. The first hands
// back a Timing for its caller to print, the second prints its one figure itself.
constexpr int kRows = 2'000'000;

Timing writes_during_a_refresh() {
    const test::Space space;
    space.execute("CREATE TABLE other(a)");
    const auto rows = fmt::format(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<{}) SELECT i, 'x' AS a FROM n", kRows);
    view_define({space, test::full_person()}, {.name = "large", .sql = rows, .persisted = true});
    return repeat_beside([&] { refresh_matview(space, "bench", "large"); },
                         [&] { space.execute("INSERT INTO other VALUES(1)"); });
}

// Reads of up to 2.5 s overlap, and four writers write as fast as they can.
void measure_journal() {
    constexpr auto kTime = 60s;
    const test::Space space;
    space.execute("CREATE TABLE t(a INTEGER PRIMARY KEY, b); INSERT INTO t VALUES(1, 1), (2, 2)");
    // Declared after the space, so the threads are stopped and joined before the space goes.
    std::vector<std::jthread> others;
    for (int i = 0; i < 4; ++i) {
        others.emplace_back([&, i](std::stop_token stop) {
            for (int n = i; !stop.stop_requested(); ++n) {
                auto db = store_reader(space);
                auto row = db->prepare("SELECT b FROM t");
                row.step();
                // The stepped statement stays open during the sleep and holds its snapshot. Reader
                // 0 sleeps 0, 997, 1994, then 491 ms.
                std::this_thread::sleep_for(n * 997 % 2500 * 1ms);
            }
        });
        others.emplace_back([&](std::stop_token stop) {
            // The remainder comes before abs, which fails in SQLite on the smallest integer. Keys
            // stay below 20,000, so replacing bounds the table.
            while (!stop.stop_requested())
                space.execute("INSERT OR REPLACE INTO t VALUES(abs(random()%20000), randomblob(10000))");
        });
    }
    std::uintmax_t longest = 0;
    const auto end = std::chrono::steady_clock::now() + kTime;
    while (std::chrono::steady_clock::now() < end) {
        std::this_thread::sleep_for(1s);
        // Read before the fold, which may shorten the file.
        longest = std::max(longest, std::filesystem::file_size(space.store.file().string() + "-wal"));
        space.store.fold_journal();
    }
    fmt::print("{:<52} {:>12}\n", "the longest journal beside reads of 2.5 s, in MB", longest >> 20);
}

}  // namespace

void measure_long_writes() {
    print_row("a write while a view of 2 million rows is refreshed", writes_during_a_refresh());
    measure_journal();
}

}  // namespace tavro::bench
