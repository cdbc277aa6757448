#include "catalog/stream_tables.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/text.h"
#include "catalog/history.h"
#include "catalog/stream_records.h"
#include "db/sql.h"
#include "support/space.h"

namespace tavro {
namespace {

using test::error_of;
using test::Space;
using testing::ElementsAre;
using testing::HasSubstr;

StreamSpec deals() {
    return read_stream("crm", *parse_json(R"({"name":"deals","target_table":"deals","key_columns":["ref",7],
        "mapping":{"ref":"id","title":"name","closed":"x"},"types":{"closed":"boolean"},"deleted_flag":"closed"})"));
}

template <typename Body>
auto write(Space& space, Body&& body) {
    return with_writer(space.store, "crm", std::forward<Body>(body));
}

TEST(StreamTables, AreCreatedSealedWithTheirView) {
    Space space;
    write(space, [](db::Connection& db) {
        db.run("INSERT INTO _tavro_purged(table_name) VALUES('deals')");
        sealed_table_create(db, deals());
        db.batch("INSERT INTO deals(ref, _source_id, _deleted_at) VALUES('a', '1', NULL), ('b', '2', 'now')");
        db.batch("INSERT INTO deals(ref) VALUES('c')");
    });
    auto db = store_reader(space);
    EXPECT_EQ(db->find<std::string>("SELECT owner FROM _tavro_tables WHERE name='deals' AND sealed_at IS NOT NULL"),
              "connector:crm/deals");
    EXPECT_EQ(db->count("SELECT count(*) FROM deals_active"), 2);
    EXPECT_EQ(db->count("SELECT count(*) FROM _tavro_columns WHERE table_name='deals_active'"), 16);
    EXPECT_EQ(db->count("SELECT count(*) FROM _tavro_purged"), 0);
    EXPECT_EQ(db->count("SELECT length(_source_id) FROM deals WHERE ref='c'"), 24);
    EXPECT_TRUE(table_keyed_by_connection(*db, "deals"));
    EXPECT_EQ(db->count("SELECT count(*) FROM _tavro_history WHERE op='insert'"), 3);
}

TEST(StreamTables, GrowWithTheirStream) {
    Space space;
    auto shape = deals();
    shape.connection_in_key = false;
    write(space, [&](db::Connection& db) { sealed_table_create(db, shape); });
    EXPECT_TRUE(write(space, [&](db::Connection& db) { return stream_table_extend(db, shape); }).empty());
    shape.mapping = {"ref", "amount", "stage"};
    shape.raw = true;
    EXPECT_THAT(write(space, [&](db::Connection& db) { return stream_table_extend(db, shape); }),
                ElementsAre("amount", "stage", "_raw"));
    auto db = store_reader(space);
    EXPECT_EQ(db->find<std::string>("SELECT role FROM _tavro_columns WHERE table_name='deals' AND name='_raw'"),
              "identity");
    EXPECT_EQ(db->count("SELECT count(*) FROM _tavro_columns WHERE table_name='deals_active' AND name='stage'"), 1);
    EXPECT_FALSE(table_keyed_by_connection(*db, "deals"));
}

TEST(StreamTables, EverySystemColumnCanBeAddedToAnOlderTable) {
    Space space;
    write(space, [](db::Connection& db) {
        db.batch("CREATE TABLE deals(ref TEXT PRIMARY KEY, title TEXT); INSERT INTO deals(ref) VALUES('a')");
        EXPECT_EQ(stream_table_extend(db, deals()).size(), 14U);
        db.batch("CREATE UNIQUE INDEX deals_mkey ON deals(_source_id, _connection)");
        EXPECT_TRUE(table_keyed_by_connection(db, "deals"));
    });
    EXPECT_EQ(store_reader(space)->find<std::string>("SELECT _connection||_sync_state FROM deals_active"),
              "defaultsynced");
}

TEST(StreamTables, LeaveOtherPeoplesObjectsAlone) {
    for (const char* taken : {"CREATE VIEW deals_active AS SELECT 1 AS mine", "CREATE TABLE Deals_Active(mine)"}) {
        Space space;
        write(space, [&](db::Connection& db) { db.batch(taken); });
        EXPECT_THAT(error_of([&] { write(space, [](db::Connection& db) { sealed_table_create(db, deals()); }); }),
                    HasSubstr("'deals_active' exists already"));
        write(space, [&](db::Connection& db) {
            stream_active_view_drop(db, "deals");
            EXPECT_EQ(db.count("SELECT count(*) FROM pragma_table_info('deals_active')"), 1);
            EXPECT_FALSE(sql::table_exists(db, "deals"));
        });
    }
}

TEST(StreamRecords, CarryWhereTheyComeFrom) {
    auto shape = deals();
    shape.created_at = "title";
    const StreamRun run{shape, "main", 7, "2024-05-01 10:00:00"};
    auto row = map_stream_record(run, *parse_json(R"({"ref":42,"title":"","closed":false})"), Json());
    EXPECT_EQ(json_text(row),
              R"({"ref":42,"title":"","closed":false,"_source_id":"42","_connection":"main","_source_created_at":null,)"
              R"("_source_updated_at":null,"_source_deleted_at":null,"_deleted_at":null,)"
              R"("_source_hash":"bc1a1c0d49c96b6ea253a0b6588315b8295f8e2dfd583ca01f5c73a0f52c4760","_import_id":7})");

    shape.key_columns = {"title", "ref"};
    shape.raw = true;
    row = map_stream_record(run, *parse_json(R"({"ref":7,"title":"a"})"), *parse_json(R"({"id": 7})"));
    EXPECT_EQ(row["_source_id"], R"(["a",7])");
    EXPECT_EQ(row["_source_created_at"], "a");
    EXPECT_EQ(row["_raw"], R"({"id":7})");
    EXPECT_EQ(map_stream_record(run, *parse_json(R"({"ref":7,"title":"a"})"), {})["_raw"], nullptr);
}

TEST(StreamRecords, ReadTheProvidersDeletionMarker) {
    const auto shape = deals();
    const StreamRun run{shape, "main", 7, "2024-05-01 10:00:00"};
    const std::vector<std::pair<Json, Json>> cases = {{true, run.time},
                                                      {2.5, run.time},
                                                      {"TRUE", run.time},
                                                      {"Yes", run.time},
                                                      {false, nullptr},
                                                      {0, nullptr},
                                                      {"No", nullptr},
                                                      {" n ", nullptr},
                                                      {"off", nullptr},
                                                      {"0001-01-01T00:00:00Z", nullptr},
                                                      {"", nullptr},
                                                      {nullptr, nullptr},
                                                      {"Archived", "Archived"},
                                                      {"2020-01-01", "2020-01-01"},
                                                      {Json::array({1}), "[1]"}};
    for (const auto& [mark, time] : cases) {
        Json row = {{"ref", "a"}, {"closed", mark}};
        EXPECT_EQ(map_stream_record(run, row, {})["_source_deleted_at"], time) << json_text(mark);
    }
}

TEST(StreamRecords, KeepTheTimeAtWhichTheFlagWasFirstSeen) {
    Space space;
    const auto shape = deals();
    const auto sync = [&](const char* time, const Json& mark) {
        const StreamRun run{shape, "main", 1, time};
        const auto row = map_stream_record(run, {{"ref", "a"}, {"closed", mark}}, {});
        write(space, [&](db::Connection& db) {
            db.run(
                "INSERT INTO deals(_source_id,_connection,_source_deleted_at) VALUES('a','main',?1) "
                "ON CONFLICT(_source_id,_connection) DO UPDATE SET " +
                    stream_column_update(run, "_source_deleted_at", "?1"),
                row["_source_deleted_at"]);
        });
        return store_reader(space)->find<std::string>("SELECT _source_deleted_at FROM deals").value_or("");
    };
    write(space, [&](db::Connection& db) { sealed_table_create(db, shape); });
    EXPECT_EQ(sync("2024-01-01 00:00:00", false), "");
    EXPECT_EQ(sync("2024-01-02 00:00:00", true), "2024-01-02 00:00:00");
    EXPECT_EQ(sync("2024-01-03 00:00:00", true), "2024-01-02 00:00:00");
    EXPECT_EQ(sync("2024-01-04 00:00:00", "2020-01-01"), "2020-01-01");
    EXPECT_EQ(sync("2024-01-05 00:00:00", false), "");
    EXPECT_EQ(store_reader(space)->count("SELECT count(*) FROM _tavro_history WHERE op='update'"), 3);
}

}  // namespace
}  // namespace tavro
