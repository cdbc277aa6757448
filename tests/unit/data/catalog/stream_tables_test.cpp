#include "catalog/stream_tables.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/text.h"
#include "catalog/history.h"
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
    space.execute("DROP VIEW deals_active");
    EXPECT_TRUE(write(space, [&](db::Connection& db) { return stream_table_extend(db, shape); }).empty());
    EXPECT_EQ(space.rows("SELECT count(*) FROM deals_active"), "0");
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

}  // namespace
}  // namespace tavro
