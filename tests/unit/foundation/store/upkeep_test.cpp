#include <gtest/gtest.h>

#include <filesystem>
#include <thread>

#include "store/backups.h"
#include "store/compaction.h"
#include "support/space.h"

namespace tavro {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using test::Space;

// Each read begins before the last one has ended, so that the journal is never free of readers by itself.
class OverlappingReads {
  public:
    explicit OverlappingReads(Store& store) {
        for (auto& thread : threads_) {
            thread = std::jthread([&store](std::stop_token stop) {
                while (!stop.stop_requested()) {
                    auto db = store_reader(store);
                    auto row = db->prepare("SELECT a FROM t");
                    row.step();
                    std::this_thread::sleep_for(20ms);
                }
            });
        }
    }

  private:
    std::jthread threads_[4];
};

TEST(Journal, IsFoldedWhileReadsOverlap) {
    Space space;
    space.execute("CREATE TABLE t(a); INSERT INTO t VALUES(1)");
    const OverlappingReads reads(space.store);
    const auto journal = space.store.file().string() + "-wal";
    // In a moment without a read SQLite begins the journal anew.
    for (int i = 0; i < 90 && fs::file_size(journal) <= 64u << 20; ++i)
        space.execute("INSERT INTO t VALUES(randomblob(9000000))");
    ASSERT_GT(fs::file_size(journal), 64u << 20);
    for (int tries = 0; tries < 20 && fs::file_size(journal) > 0; ++tries) space.store.fold_journal();
    EXPECT_EQ(fs::file_size(journal), 0u);
    space.execute("INSERT INTO t VALUES(2)");
}

constexpr const char* kRowNumbers = "SELECT group_concat(_rowid_ || a) FROM (SELECT _rowid_, a FROM t ORDER BY 1)";

TEST(Compaction, GivesFreePagesBackAndKeepsTheNumbersOfTheRows) {
    Space space;
    space.execute("CREATE TABLE t(a, filler)");
    space.execute(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<2000) "
        "INSERT INTO t SELECT i, randomblob(4000) FROM n; DELETE FROM t WHERE a % 10 <> 7");
    const auto pages = [&] { return store_reader(space.store)->count("PRAGMA page_count"); };
    const auto before = pages();
    const auto rows = store_reader(space.store)->find<std::string>(kRowNumbers);

    ASSERT_TRUE(compact_store(space));
    EXPECT_LT(pages(), before / 4);
    EXPECT_EQ(store_reader(space.store)->find<std::string>(kRowNumbers), rows);
    EXPECT_FALSE(compact_store(space)) << "nothing is left to give back";
    space.execute("INSERT INTO t VALUES(3, NULL)");

    auto copy = db::Connection::reader(make_backup(space, "manual"));
    copy.batch("PRAGMA key = \"x'" + space.store.key_hex() + "'\"");
    EXPECT_EQ(copy.find<std::string>(kRowNumbers), store_reader(space.store)->find<std::string>(kRowNumbers));
    EXPECT_EQ(std::distance(fs::directory_iterator(space.store.file().parent_path()), fs::directory_iterator()), 3)
        << "the file, its journal and the journal's index";
}

}  // namespace
}  // namespace tavro
