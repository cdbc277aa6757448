#include "runs/stream_records.h"

#include <gmock/gmock.h>

#include "support/space.h"

namespace tavro {
namespace {

using test::Space;

StreamSpec deals() {
    return read_stream("crm", *parse_json(R"({"name":"deals","target_table":"deals","key_columns":["ref",7],
        "mapping":{"ref":"id","title":"name","closed":"x"},"types":{"closed":"boolean"},"deleted_flag":"closed"})"));
}

template <typename Body>
auto write(Space& space, Body&& body) {
    return with_writer(space.store, "crm", std::forward<Body>(body));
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
                                                      {"X", run.time},
                                                      {"deleted", run.time},
                                                      {false, nullptr},
                                                      {0, nullptr},
                                                      {"No", nullptr},
                                                      {" n ", nullptr},
                                                      {"off", nullptr},
                                                      {"archived", nullptr},
                                                      {"1700000000", run.time},
                                                      {"0000-00-00 00:00:00", nullptr},
                                                      {"0001-01-01T00:00:00Z", nullptr},
                                                      {"1970-01-01 01:00", nullptr},
                                                      {"9999-12-31", nullptr},
                                                      {"", nullptr},
                                                      {nullptr, nullptr},
                                                      {" y ", run.time},
                                                      {"2020-01-01", "2020-01-01"},
                                                      {"31.12.2020 at noon", "31.12.2020 at noon"},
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
