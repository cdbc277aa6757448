#include "store/backups.h"

#include <fmt/format.h>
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
    EXPECT_EQ(last_backup(space), file.filename().string());
    EXPECT_NE(make_backup(space, "manual"), file) << "a copy is never overwritten";
}

TEST(Backups, ACopyThatWasCutOffIsReplaced) {
    Space space;
    const auto folder = space.folder.path() / "backups";
    fs::create_directories(folder);
    for (const auto* name : {".default.part", ".default.part-journal"}) std::ofstream(folder / name) << "half a file";
    make_backup(space, "manual");
    EXPECT_THAT(names_in(folder), testing::UnorderedElementsAre("default", ".default.list"));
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
    const auto keep = [&](const fs::path& copy) { kept.push_back(copy.filename()); };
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
    const auto start = platform::uptime();
    // Whether there is a copy after a try at that second.
    const auto copied_at = [&](int second) {
        backups.make_due(space, {start.run, start.time + std::chrono::seconds(second)});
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

// The entries of a workspace's backup folder, with one tick of the server.
struct BackupFolder {
    Space space;
    const fs::path path = space.folder.path() / "backups" / "default";
    DailyBackups backups;

    BackupFolder() { fs::create_directories(path); }

    // How many copies the tick adds or removes.
    std::ptrdiff_t tick(std::chrono::seconds later = {}) {
        const auto before = names_in(path).size();
        const auto now = platform::uptime();
        backups.make_due(space, {now.run, now.time + later});
        return static_cast<std::ptrdiff_t>(names_in(path).size() - before);
    }
    // As an earlier build made it, which wrote no list.
    void add(const std::string& name, std::chrono::hours age) {
        std::ofstream(path / name) << "x";
        fs::last_write_time(path / name, fs::file_time_type::clock::now() - age);
    }
};

TEST(Backups, ADayLastsADayHoweverTheClockIsSet) {
    BackupFolder folder;
    EXPECT_EQ(folder.tick(), 1);
    // The times of a file are those of the machine's clock.
    for (const auto age : {std::chrono::hours(0), std::chrono::hours(9000), std::chrono::hours(-9000)}) {
        fs::last_write_time(folder.path / last_backup(folder.space).value(), fs::file_time_type::clock::now() - age);
        EXPECT_EQ(folder.tick(std::chrono::seconds(86'000)), 0);
    }
    EXPECT_EQ(folder.tick(std::chrono::seconds(86'401)), 1);
}

TEST(Backups, CopiesOfEarlierBuildsCountByTheirTime) {
    BackupFolder folder;
    folder.add("daily-20250102T030405006.db", std::chrono::hours(23));
    EXPECT_EQ(folder.tick(), 0);
    folder.add("daily-20250102T030405006.db", std::chrono::hours(25));
    EXPECT_EQ(folder.tick(), 1);
    EXPECT_EQ(folder.tick(), 0);
}

TEST(Backups, CopiesOfATimeToComeDoNotPushOutThoseOfToday) {
    BackupFolder folder;
    for (int day = 10; day < 24; ++day)
        folder.add(fmt::format("daily-209901{}T030405006.db", day), std::chrono::hours(-9000));
    EXPECT_EQ(folder.tick(), 0) << "one comes, and the oldest one goes";
    const auto today = last_backup(folder.space).value();
    EXPECT_THAT(today, testing::StartsWith("daily-20"));
    EXPECT_THAT(today, testing::Not(testing::StartsWith("daily-2099")));
    EXPECT_EQ(folder.tick(), 0);
    EXPECT_EQ(last_backup(folder.space), today) << "one copy is enough";
    EXPECT_FALSE(fs::exists(folder.path / "daily-20990110T030405006.db"));
    EXPECT_TRUE(fs::exists(folder.path / "daily-20990111T030405006.db"));
}

TEST(Backups, ACopyBeforeADropStandsForNoDay) {
    BackupFolder folder;
    backup_before_view_drop(folder.space, "v");
    EXPECT_EQ(folder.tick(), 1);
    make_backup(folder.space, "before-drop-t");
    EXPECT_EQ(folder.tick(), 0);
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
