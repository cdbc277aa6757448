#include "store/dependencies.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "store/purged_tables.h"
#include "support/space.h"

namespace tavro {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

class Dependencies : public testing::Test {
  protected:
    Dependencies() {
        space.execute(
            "CREATE TABLE orders(id INTEGER, amount REAL); CREATE TABLE people(id INTEGER); CREATE TABLE cities(id);"
            "INSERT INTO _tavro_tables(name,kind) VALUES('orders','table'),('people','table'),('cities','table')");
    }

    void record(const Definition& definition, const std::string& sql, const std::vector<std::string>& optional = {}) {
        with_writer(space.store, "ana",
                    [&](db::Connection& db) { record_dependencies(db, definition, sql, optional); });
    }
    void purge(const std::string& table) {
        space.execute("DROP TABLE " + table + "; DELETE FROM _tavro_tables WHERE name='" + table +
                      "'; INSERT INTO _tavro_purged(table_name,connector,stream,columns,purged_at,backup) VALUES('" +
                      table + "','crm','deals','[\"id\",\"amount\"]','2025-01-02 03:04:05','before-purge-1.db')");
    }
    // "kind:name>source", an optional source with "?".
    std::vector<std::string> recorded() {
        std::vector<std::string> rows;
        auto db = store_reader(space.store);
        for (auto& row : db->query("SELECT kind||':'||object||'>'||depends_on||iif(optional,'?','') FROM _tavro_deps "
                                   "ORDER BY object, kind, depends_on"))
            rows.push_back(row.text(0));
        return rows;
    }
    std::vector<std::string> names(const std::vector<Definition>& definitions) {
        std::vector<std::string> names;
        for (const auto& [kind, name] : definitions) names.push_back(kind + ":" + name);
        return names;
    }

    test::Space space;
};

TEST_F(Dependencies, AreTheTablesThatTheSqlReads) {
    space.execute("CREATE VIEW big AS SELECT * FROM orders WHERE amount>10");
    record({"view", "revenue"}, "WITH base AS (SELECT amount FROM ORDERS) SELECT count(*), 'people' FROM base");
    record({"question", "revenue"}, "SELECT count(*) AS value FROM big WHERE 1=:id");
    record({"matview", "master"}, "SELECT * FROM people", {"cities"});
    record({"check", "people"}, "SELECT 1 FROM people JOIN _tavro_tables");
    EXPECT_THAT(recorded(), ElementsAre("matview:master>cities?", "matview:master>people", "check:people>people",
                                        "question:revenue>big", "question:revenue>orders", "view:revenue>orders"));

    record({"view", "master"}, "SELECT * FROM orders");
    record({"question", "revenue"}, "SELECT 1 AS value");
    EXPECT_THAT(recorded(), ElementsAre("view:master>orders", "check:people>people", "view:revenue>orders"));
}

TEST_F(Dependencies, ASqlThatNoLongerCompilesCountsForWhatItMentions) {
    purge("cities");
    record({"view", "by_city"}, "SELECT * FROM Cities JOIN orders");
    EXPECT_THAT(recorded(), ElementsAre("view:by_city>cities", "view:by_city>orders"));
}

TEST_F(Dependencies, AreFollowedThroughViewsOnly) {
    space.execute(
        "INSERT INTO _tavro_deps(kind,object,depends_on) "
        "VALUES('view','a','orders'),('matview','b','a'),('view','a','b'),"
        "('question','people','b'),('check','on_people','people'),('question','orders','orders')");
    auto db = store_reader(space.store);
    EXPECT_THAT(names(dependents_of(*db, {"orders"})),
                ElementsAre("view:a", "matview:b", "question:orders", "question:people"));
    EXPECT_THAT(names(dependents_of(*db, {"orders", "a"})),
                ElementsAre("matview:b", "question:orders", "question:people"));
    EXPECT_TRUE(dependents_of(*db, {"cities"}).empty());
}

TEST_F(Dependencies, WhatNeedsAPurgedTableSaysSo) {
    EXPECT_TRUE(missing_sources(*store_reader(space.store)).empty());
    record({"view", "deals"}, "SELECT * FROM cities");
    space.execute("CREATE VIEW deals AS SELECT * FROM cities");
    record({"check", "people"}, "SELECT * FROM deals");
    record({"matview", "master"}, "SELECT * FROM people", {"cities"});
    record({"question", "size"}, "SELECT count(*) AS value FROM people");
    purge("cities");

    auto db = store_reader(space.store);
    std::vector<Definition> missing;
    for (const auto& [definition, text] : missing_sources(*db)) missing.push_back(definition);
    EXPECT_THAT(names(missing), ElementsAre("check:people", "view:deals"));
    // Nothing is said about the table that shares its name with a check.
    const auto objects = missing_source_objects(space.store);
    ASSERT_EQ(objects.size(), 2u);
    EXPECT_EQ(
        objects.at("_tavro_mv_deals"),
        "source_missing: the table 'cities' (stream crm/deals) was purged on 2025-01-02 03:04:05. Columns that came "
        "from it: id, amount. Re-attach the tool (`connector_define`, then a run and `view_refresh`) to restore it, or "
        "redefine this object without it; a master declared with optional_sources shows NULL columns instead. A "
        "backup was taken: before-purge-1.db.");
}

}  // namespace
}  // namespace tavro
