#include <gmock/gmock.h>

#include <fstream>

#include "guard/read.h"
#include "store/backups.h"
#include "support/space.h"

namespace tavro {
namespace {

using test::error_of;
using testing::HasSubstr;

// The damaged page holds the end of one long value. SQLite checks no structure there, so it could be read as zeros.
void make_damaged_workspace(const std::filesystem::path& folder, int from_end = -2000) {
    std::filesystem::path file;
    {
        Store store(folder, "a", test::kMasterKey);
        file = store.file();
        with_writer(store, "boss", [](db::Connection& db) {
            db.batch(
                "CREATE TABLE sound(a); INSERT INTO sound VALUES(1);"
                "CREATE TABLE damaged(a); INSERT INTO damaged VALUES(printf('%.*c', 100000, 'x'))");
        });
    }
    std::fstream bytes(file, std::ios::in | std::ios::out | std::ios::binary);
    bytes.seekg(from_end, std::ios::end);
    const char changed = static_cast<char>(bytes.peek() ^ 1);
    bytes.seekp(from_end, std::ios::end).put(changed);
}

TEST(DamagedPage, FailsOnlyWhatReadsIt) {
    const test::TempFolder folder;
    make_damaged_workspace(folder.path());
    Store store(folder.path(), "a", test::kMasterKey);
    const auto read = [&](const char* sql) {
        return sql_guard_read({store, test::full_person()}, sql, Json::array(), 9);
    };
    const auto write = [&](const char* sql) { with_writer(store, "boss", [&](db::Connection& db) { db.run(sql); }); };
    const std::function<void()> meetings[] = {
        [&] { read("SELECT a FROM damaged"); },
        [&] { write("INSERT INTO sound SELECT a FROM damaged"); },
        [&] { make_backup(store, "daily"); },
    };
    int rows = 1;
    for (const auto& meet : meetings) {
        EXPECT_THAT(error_of(meet), HasSubstr("the workspace's file is damaged")) << rows;
        write("INSERT INTO sound VALUES(1)");
        EXPECT_EQ(read("SELECT count(*) FROM sound")["rows"][0][0], ++rows);
    }
}

// The process that wrote the page knows it, and must notice a change of any byte: of the text, of what begins its
// encryption and of its checksum.
TEST(DamagedPage, IsFoundByEachOfItsBytes) {
    for (const int from_end : {-4096, -81, -80, -64, -1}) {
        const test::TempFolder folder;
        make_damaged_workspace(folder.path(), from_end);
        Store store(folder.path(), "a", test::kMasterKey);
        EXPECT_THAT(error_of([&] {
                        sql_guard_read({store, test::full_person()}, "SELECT a FROM damaged", Json::array(), 9);
                    }),
                    HasSubstr("the workspace's file is damaged"))
            << from_end;
    }
}

TEST(DamagedPage, DoesNotKeepTheWorkspaceFromOpening) {
    for (const std::string table : {"_tavro_metrics", "_tavro_history"}) {
        const test::TempFolder folder;
        std::filesystem::path file;
        std::int64_t position = 0;
        {
            Store store(folder.path(), "a", test::kMasterKey);
            file = store.file();
            with_writer(store, "boss", [&](db::Connection& db) {
                // A file of an earlier build lacks this index, which is built from the whole history.
                db.batch(
                    "CREATE TABLE sound(a); DROP INDEX _tavro_history_table; "
                    "DELETE FROM _tavro_form_steps WHERE number=9");
                position = (db.count("SELECT rootpage FROM sqlite_master WHERE name=?", table) - 1) * 4096 + 1000;
            });
        }
        std::fstream(file, std::ios::in | std::ios::out | std::ios::binary).seekp(position) << "rust on the platter";
        Store store(folder.path(), "a", test::kMasterKey);
        EXPECT_EQ(with_writer(store, "boss", [](db::Connection& db) { return db.run("INSERT INTO sound VALUES(1)"); }),
                  1)
            << table;
    }
}

}  // namespace
}  // namespace tavro
