#include "store/backups.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <fstream>
#include <thread>

#include "support/full_disk.h"
#include "support/space.h"

namespace tavro {
namespace {

namespace fs = std::filesystem;
using test::error_of;
using test::FullDisk;
using test::Space;

std::vector<std::string> names_in(const fs::path& folder) {
    std::vector<std::string> names;
    for (const auto& entry : fs::directory_iterator(folder)) names.push_back(entry.path().filename());
    return names;
}

TEST(Backups, ACopyOpensWithTheWorkspacesKey) {
    Space space;
    with_writer(space.store, "ana", [](db::Connection& db) {
        db.run("CREATE TABLE t(a)");
        db.run("INSERT INTO t VALUES(42)");
    });
    const auto file = make_backup(space, "manual");
    EXPECT_TRUE(file.filename().string().starts_with("manual-20")) << file;
    auto copy = db::Connection::reader(file);
    copy.batch("PRAGMA key = \"x'" + space.store.key_hex() + "'\"");
    EXPECT_EQ(copy.count("SELECT a FROM t"), 42);
    EXPECT_EQ(last_backup(space)->name, file.filename().string());
    EXPECT_NE(make_backup(space, "manual"), file) << "a copy is never overwritten";
}

TEST(Backups, ACopyThatWasCutOffIsReplaced) {
    Space space;
    const auto folder = space.folder.path() / "backups";
    fs::create_directories(folder);
    for (const auto* name : {".default.part", ".default.part-journal"}) std::ofstream(folder / name) << "half a file";
    make_backup(space, "manual");
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), fs::directory_iterator()), 1);
}

TEST(Backups, AFailedCopyLeavesNoFileAndAWorkingStore) {
    Space space;
    with_writer(space.store, "ana", [](db::Connection& db) {
        db.run("CREATE TABLE t(a)");
        db.run("INSERT INTO t VALUES(randomblob(1000000))");
    });
    {
        FullDisk full;
        EXPECT_TRUE(error_of([&] { make_backup(space, "daily"); }).starts_with("backup failed: "));
    }
    EXPECT_FALSE(last_backup(space));
    const auto entries = fs::recursive_directory_iterator(space.folder.path() / "backups");
    EXPECT_EQ(std::ranges::count_if(entries, [](const auto& entry) { return entry.is_regular_file(); }), 0);
    make_backup(space, "daily");
    EXPECT_TRUE(last_backup(space));
}

TEST(Backups, ACopyThatDoesNotFitIsNotBegun) {
    Space space;
    const auto folder = space.folder.path() / "backups";
    fs::create_directory(folder);
    // The kernel's own file system is a disk without any room.
    fs::create_directory_symlink("/proc", folder / "default");
    EXPECT_EQ(error_of([&] { make_backup(space, "manual"); }),
              "backup failed: the copy needs 1 MB, and the disk has 0 MB left");
}

TEST(Backups, OthersWriteWhileACopyIsMade) {
    Space space;
    space.execute("CREATE TABLE t(a); INSERT INTO t VALUES(1)");
    auto copier = space.store.open_for_copy();
    const db::Transaction copying(copier);
    copier.count("SELECT count(*) FROM t");
    space.execute("INSERT INTO t VALUES(2)");
    EXPECT_EQ(copier.count("SELECT count(*) FROM t"), 1);
}

TEST(Backups, OnlyTheNewestCopiesBeforeAViewsDropStay) {
    Space space;
    std::vector<std::string> kept;
    std::chrono::hours age(99);
    const auto keep = [&](const fs::path& copy) {
        fs::last_write_time(copy, fs::file_time_type::clock::now() - age--);
        kept.push_back(copy.filename());
    };
    for (int i = 0; i < 16; ++i) keep(backup_before_view_drop(space, "v" + std::to_string(i % 3)));
    kept.erase(kept.begin(), kept.begin() + 3);
    for (const auto* table : {"t", "view", "view_of_orders"})
        keep(make_backup(space, std::string("before-drop-") + table));
    keep(backup_before_view_drop(space, "v"));
    EXPECT_THAT(names_in(space.folder.path() / "backups" / "default"), testing::UnorderedElementsAreArray(kept));
}

TEST(Backups, OnlyDailyCopiesMakeRoomForDailyOnes) {
    Space space;
    const auto folder = space.folder.path() / "backups" / "default";
    fs::create_directories(folder);
    std::vector<std::string> kept;
    const auto make = [&](const std::string& kind, int count, int newest_kept) {
        for (int i = 0; i < count; ++i) {
            const auto name = kind + std::to_string(100 + i) + ".db";
            std::ofstream(folder / name) << "x";
            if (i >= count - newest_kept) kept.push_back(name);
        }
    };
    make("before-import-", 2, 2);
    make("daily-", 20, 14);
    make("manual-", 15, 15);
    prune_daily_backups(space, 14);
    EXPECT_THAT(names_in(folder), testing::UnorderedElementsAreArray(kept));
    prune_daily_backups(space, 14);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 31);
}

TEST(Backups, AfterEachFailureTheDailyCopyWaitsLonger) {
    Space space;
    space.execute("CREATE TABLE t AS SELECT randomblob(1000000)");
    DailyBackups backups;
    const auto start = std::chrono::steady_clock::now();
    // Whether there is a copy after a try at that second.
    const auto copied_at = [&](int second) {
        backups.make_due(space, start + std::chrono::seconds(second));
        return last_backup(space).has_value();
    };
    {
        const FullDisk full;
        EXPECT_FALSE(copied_at(0));
        EXPECT_TRUE(backups.failure(space)->starts_with("backup failed: "));
        EXPECT_FALSE(copied_at(60));
    }
    EXPECT_FALSE(copied_at(179));
    EXPECT_TRUE(copied_at(180));
    EXPECT_EQ(backups.failure(space), std::nullopt);
}

TEST(Backups, TheDailyCopyIsMadeOnceADay) {
    Space space;
    DailyBackups backups;
    backups.make_due(space);
    const auto first = last_backup(space);
    ASSERT_TRUE(first);
    backups.make_due(space);
    EXPECT_EQ(last_backup(space)->name, first->name);
    const auto file = space.folder.path() / "backups" / "default" / first->name;
    fs::last_write_time(file, fs::file_time_type::clock::now() - std::chrono::seconds(86'402));
    backups.make_due(space);
    const auto second = last_backup(space);
    EXPECT_NE(second->name, first->name);

    // Both were made while the clock stood ahead.
    for (const auto& copy : {*first, *second})
        fs::last_write_time(file.parent_path() / copy.name,
                            fs::file_time_type::clock::now() + std::chrono::hours(9000));
    backups.make_due(space);
    const auto third = last_backup(space)->name;
    EXPECT_GT(third, second->name);
    backups.make_due(space);
    EXPECT_EQ(last_backup(space)->name, third) << "one copy is enough";
}

TEST(Backups, ACopyThatSomebodyMakesServesAsTheDailyOne) {
    Space space;
    DailyBackups backups;
    const auto tick = [&] { std::thread([&] { backups.make_due(space); }).join(); };
    BackupCopy copy(space);
    copy.begin();
    tick();
    const auto file = copy.finish("manual");
    tick();
    EXPECT_EQ(std::distance(fs::directory_iterator(file.parent_path()), {}), 1);
}

}  // namespace
}  // namespace tavro
