/*
 * Checks the upkeep of a workspace: folding SQLite's write-ahead journal into the database,
 * clearing what killed processes left, and giving free pages back. Some journal tests use a real
 * store with reads under way; others give JournalFolding a bare file of a chosen size and a
 * callback that plays the fold, so that its patience can be read off without waiting. The leftover
 * tests plant remains and open the workspace again. Compaction is judged by page count, file size
 * and unchanged row numbers, in the store and in a backup.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "store/backups.h"
#include "store/compaction.h"
#include "store/journal.h"
#include "store/schema.h"
#include "store/unread_tables.h"
#include "support/eventually.h"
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
            // A jthread asks its loop to stop and joins when destroyed. The store is held by
            // reference, so it must be declared before the reads.
            thread = std::jthread([&store](std::stop_token stop) {
                while (!stop.stop_requested()) {
                    auto db = store_reader(store);
                    auto row = db->prepare("SELECT a FROM t");
                    // One step and no more: the unfinished statement keeps its read transaction
                    // open during the sleep.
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
    for (int i = 0; i < 40; ++i) space.execute("INSERT INTO t VALUES(randomblob(1000000))");
    ASSERT_GT(fs::file_size(journal), 4u << 20);
    space.store.fold_journal();
    EXPECT_GT(fs::file_size(journal), 0u) << "it is short, and nobody asked";
    space.store.fold_journal_next();
    // One request is enough, but a single try may still meet a reader, so the fold is repeated
    // until the journal is empty.
    EXPECT_TRUE(test::eventually([&] {
        space.store.fold_journal();
        return fs::file_size(journal) == 0;
    }));
    space.execute("INSERT INTO t VALUES(2)");
}

TEST(Journal, ALongQueryKeepsWritesWaitingShortlyUntilItIsMuchTooLong) {
    const test::TempFolder folder;
    const auto patience_at = [&](std::uintmax_t megabytes) {
        const auto database = folder.path() / "warehouse.db";
        std::ofstream(database.string() + "-wal") << "";
        // Only the size matters, so the file is stretched and not written: 100 << 20 is
        // 104,857,600 bytes.
        fs::resize_file(database.string() + "-wal", megabytes << 20);
        JournalFolding journal(database);
        EXPECT_TRUE(journal.is_due());
        std::chrono::milliseconds patience{0};
        // The callback is told how long it may wait and answers whether the fold succeeded. False
        // plays a reader that stood in the way.
        journal.fold([&](auto given) {
            patience = given;
            return false;
        });
        EXPECT_FALSE(journal.is_due()) << "writes would wait again at once";
        return patience;
    };
    EXPECT_LT(patience_at(100), 300ms);
    EXPECT_EQ(patience_at(1000), 30s);
}

TEST(Journal, ThatGrowsAfterAFailedTryIsSoonWorthALongerWait) {
    const test::TempFolder folder;
    const auto database = folder.path() / "warehouse.db", journal = folder.path() / "warehouse.db-wal";
    std::ofstream(journal) << "";
    JournalFolding folding(database);
    const auto grow_to = [&](std::uintmax_t megabytes) { fs::resize_file(journal, megabytes << 20); };
    grow_to(100);
    folding.fold([](auto) { return false; });
    // 100 MB more than at the failed try is not yet enough for another; 200 MB more is.
    grow_to(200);
    EXPECT_FALSE(folding.is_due());
    grow_to(300);
    EXPECT_TRUE(folding.is_due());
    folding.fold([](auto patience) {
        EXPECT_GE(patience, 5s) << "reads of up to 2.5 s end within it, and then those that began meanwhile";
        return true;
    });
    // The size of the first try again: due once more, because the success in between wiped out the
    // failure.
    grow_to(100);
    EXPECT_TRUE(folding.is_due()) << "the failed try is forgotten";
}

// Other workspaces come after it.
TEST(Journal, OfADamagedWorkspaceHoldsNobodyUp) {
    Space space;
    // An fstream opens for reading and writing without truncating, so only the first 4096 bytes
    // are spoilt.
    std::fstream(space.store.file()) << std::string(4096, 'x');
    space.store.fold_journal_next();
    EXPECT_NO_THROW(space.store.fold_journal());
}

TEST(Leftovers, OfAKilledProcessGoWhenTheWorkspaceOpens) {
    const test::TempFolder folder;
    const auto open = [&] { return Store(folder.path(), "default", test::kMasterKey).file(); };
    // The first opening creates the workspace, so that the leftover can lie beside an existing
    // database.
    const auto leftover = open().string() + ".0a1b2c3d4e5f.tmp";
    std::ofstream(leftover) << "the rows of a view that was being computed";
    // This opening does the clearing, so it has to come before the next check.
    EXPECT_TRUE(fs::exists(open()));
    EXPECT_FALSE(fs::exists(leftover));
}

TEST(Leftovers, OfAKilledRefreshGoAfterTheNextStart) {
    const test::TempFolder folder;
    {
        Store store(folder.path(), "default", test::kMasterKey);
        with_writer(store, "ana", [](db::Connection& db) {
            db.run(
                "CREATE TABLE _tavro_unread_1 AS WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n "
                "WHERE i<1000) SELECT i FROM n");
            // Takes 501 of the 1000 rows and leaves a gap in the row numbers, which the deletion
            // has to get across.
            db.run("DELETE FROM _tavro_unread_1 WHERE i BETWEEN 200 AND 700");
        });
    }
    Store store(folder.path(), "default", test::kMasterKey);
    delete_unread_tables(store);
    EXPECT_EQ(store_reader(store)->count("SELECT count(*) FROM sqlite_master WHERE name='_tavro_unread_1'"), 0);
}

// Pairs each row number with its value: row 7 holding 7 gives "77", row 17 gives "1717". A
// renumbered row would change the text.
constexpr const char* kRowNumbers = "SELECT group_concat(_rowid_ || a) FROM (SELECT _rowid_, a FROM t ORDER BY 1)";

TEST(Compaction, GivesFreePagesBackAndKeepsTheNumbersOfTheRows) {
    Space space;
    space.execute("CREATE TABLE t(a, filler); INSERT INTO _tavro_tables(name, kind) VALUES('t', 'table')");
    // SQLite may renumber rows when it rebuilds a table without an integer primary key. This has
    // to run after the table is registered and before it is compacted.
    with_writer(space.store, "system", keep_row_numbers);
    // About 8 MB of rows, of which every tenth stays, 200 in all. That leaves ample room below the
    // quarter demanded later.
    space.execute(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<2000) "
        "INSERT INTO t SELECT i, randomblob(4000) FROM n; DELETE FROM t WHERE a % 10 <> 7");
    const auto pages = [&] { return store_reader(space.store)->count("PRAGMA page_count"); };
    const auto before = pages();
    const auto rows = store_reader(space.store)->find<std::string>(kRowNumbers);

    const auto size = [&] { return fs::file_size(space.store.file()); };
    const auto size_before = size();
    ASSERT_TRUE(compact_store(space));
    EXPECT_LT(pages(), before / 4);
    // The smaller database reaches the file itself only when the journal is folded.
    space.store.fold_journal();
    EXPECT_LT(size(), size_before / 4) << "the disk has the room before the next write";
    EXPECT_EQ(store_reader(space.store)->find<std::string>(kRowNumbers), rows);
    EXPECT_FALSE(compact_store(space)) << "nothing is left to give back";
    space.execute("INSERT INTO t VALUES(3, NULL)");

    auto copy = db::Connection::reader(make_backup(space, "manual"));
    // The backup is encrypted under the store's own key, which has to be given before the first
    // read.
    copy.batch("PRAGMA key = \"x'" + space.store.key_hex() + "'\"");
    EXPECT_EQ(copy.find<std::string>(kRowNumbers), store_reader(space.store)->find<std::string>(kRowNumbers));
    EXPECT_EQ(std::distance(fs::directory_iterator(space.store.file().parent_path()), fs::directory_iterator()), 3)
        << "the file, its journal and the journal's index";
}

}  // namespace
}  // namespace tavro
