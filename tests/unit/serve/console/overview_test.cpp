#include "console/overview.h"

#include <gmock/gmock.h>

#include "catalog/tables.h"
#include "defs/checks.h"
#include "defs/views.h"
#include "guard/read.h"
#include "support/space.h"

namespace tavro::test {
namespace {

Json json(std::string_view text) { return parse_json(text).value(); }

struct ConsoleData : testing::Test {
    Space space;

    Caller caller() { return {space, full_person()}; }
    Json rows(const std::string& sql) {
        return sql_guard_read({space, full_person()}, sql, Json::array(), 100)["rows"];
    }
};

TEST_F(ConsoleData, TheDemoLoadsOnceAndCompletesWhatAFailureLeft) {
    EXPECT_EQ(console_demo_data(Caller::administrator(space)),
              json(R"({"seeded":true,"tables":["demo_customers","demo_invoices"],
        "view":"demo_revenue_by_country","question":"demo_revenue","check":"demo_late_invoices"})"));
    EXPECT_EQ(rows("SELECT * FROM demo_revenue_by_country ORDER BY revenue DESC"),
              json(R"([["FR",9950],["NO",5050],["DE",4010],["ES",3490]])"));
    EXPECT_EQ(rows("SELECT id, status FROM demo_invoices WHERE status<>'paid'"),
              json(R"([[16,"late"],[20,"open"],[22,"open"],[24,"open"]])"));
    EXPECT_EQ(console_demo_data(Caller::administrator(space)),
              json(R"({"seeded":false,"note":"the demo data is already there"})"));

    space.execute("DELETE FROM _tavro_checks; DELETE FROM demo_invoices");
    EXPECT_EQ(console_demo_data(Caller::administrator(space))["seeded"], true);
    EXPECT_EQ(rows("SELECT count(*) FROM demo_invoices"), json("[[24]]"));
}

TEST_F(ConsoleData, TheDemoLeavesOtherPeoplesTablesAlone) {
    for (const auto* name : {"demo_customers", "demo_invoices"}) {
        Space own;
        table_define({own, full_person()}, {name, {{"id", "integer", ""}}, {"id"}, "Ours"});
        const auto before = console_inventory({own, full_person()});
        EXPECT_EQ(console_demo_data(Caller::administrator(own))["seeded"], false) << name;
        EXPECT_EQ(console_inventory({own, full_person()}), before) << name;
    }
}

TEST_F(ConsoleData, TheInventoryTellsWhatIsBuiltFromWhat) {
    EXPECT_EQ(console_inventory(caller()), json(R"({"connectors":[],"tables":[],"questions":[],"checks":[]})"));
    console_demo_data(Caller::administrator(space));
    // The view has the name of the question, and reads one table less.
    view_define({space, full_person()}, {"demo_revenue", "SELECT id FROM demo_customers", "", true, {}});
    EXPECT_EQ(console_inventory(caller())["checks"][0]["violations"], 1);
    space.execute(
        "INSERT INTO _tavro_check_results(check_name,ok,violations,at) VALUES('demo_late_invoices',1,0,'then'),"
        "('demo_late_invoices',0,1,'now')");

    auto inventory = console_inventory(caller());
    EXPECT_THAT(inventory["tables"][0]["down"].get<std::vector<Json>>(),
                testing::UnorderedElementsAre(json(R"({"kind":"view","name":"demo_revenue_by_country"})"),
                                              json(R"({"kind":"question","name":"demo_revenue"})"),
                                              json(R"({"kind":"view","name":"demo_revenue"})")));
    EXPECT_EQ(inventory["tables"][2]["up"], json(R"([{"kind":"table","name":"demo_customers"}])"));
    EXPECT_EQ(inventory["questions"], json(R"([{"name":"demo_revenue",
        "description":"Revenue and the invoices behind it","unit":"EUR","measures":["revenue","invoices"],
        "dimensions":["country","month","status"],
        "up":[{"kind":"table","name":"demo_customers"},{"kind":"table","name":"demo_invoices"}],"down":[]}])"));
    EXPECT_EQ(inventory["checks"], json(R"([{"name":"demo_late_invoices","table":"demo_invoices","severity":"warning",
        "description":"Invoices that are late","ok":false,"violations":1,"at":"now",
        "up":[{"kind":"table","name":"demo_invoices"}]}])"));
}

TEST_F(ConsoleData, TheInventoryHasEveryColumn) {
    space.execute(
        "WITH RECURSIVE t(i) AS (SELECT 100 UNION ALL SELECT i+1 FROM t WHERE i<190) "
        "INSERT INTO _tavro_tables(name,kind) SELECT 't'||i, 'table' FROM t;"
        "WITH RECURSIVE c(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM c WHERE i<70) "
        "INSERT INTO _tavro_columns(table_name,name) SELECT t.name, 'c'||i FROM _tavro_tables t, c");
    const auto inventory = console_inventory(caller());
    ASSERT_EQ(inventory["tables"].size(), 91U);
    for (const auto& table : inventory["tables"]) EXPECT_EQ(table["columns"].size(), 70U) << table["name"];
}

TEST_F(ConsoleData, TheInventoryCountsWhatItDoesNotList) {
    space.execute(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<210) "
        "INSERT INTO _tavro_tables(name,kind) SELECT 't'||i, 'table' FROM n UNION ALL SELECT 'v'||i, 'view' FROM n;"
        "INSERT INTO _tavro_questions(name,base) SELECT name, '' FROM _tavro_tables WHERE name LIKE 't1__'");
    const auto inventory = console_inventory(caller());
    EXPECT_EQ(inventory["tables"].size(), 400U);
    EXPECT_EQ(inventory["unlisted"], json(R"({"table":10,"view":10})"));
    const Caller restricted(space, person({"read"}, {"t1", "t2"}));
    EXPECT_EQ(console_inventory(restricted)["unlisted"]["table"], 8);
}

TEST_F(ConsoleData, ConnectorsAreListedWithoutSecretsOrCodeEvenWhenDamaged) {
    table_define({space, full_person()}, {"items", {{"id", "text", ""}}, {"id"}, ""});
    space.execute(R"(INSERT INTO _tavro_connectors(name,version,spec) VALUES('broken',1,'{"base'),
        ('shop',3,'{"base_url":"https://shop.example/v1","auth":{"kind":"bearer"},"webhooks":[{"name":"paid"},{}],
          "secrets":[{"name":"key","label":"Key"},{"name":"other"}],
          "streams":[{"name":"all","target_table":"items","code":"script","schedule":{"every_minutes":5}}]}');
        INSERT INTO _tavro_connector_secrets VALUES('shop','eu','{"key":"hush"}'), ('broken','x','{"other":"hush"}');
        INSERT INTO _tavro_connector_schedule(connector,stream,enabled,every_minutes) VALUES('shop','all',1,5))");

    auto inventory = console_inventory(caller());
    EXPECT_EQ(inventory["connectors"], json(R"([
        {"name":"broken","version":1,"host":null,"auth":null,"streams":[],"webhooks":[],"down":[]},
        {"name":"shop","version":3,"host":"https://shop.example/v1","auth":"bearer","streams":[{"name":"all",
         "table":"items","connections":[{"connection":"eu","label":"eu"}],"connections_restricted":false,
         "connection_in_key":true,"scheduled":true,"every_minutes":5,"last_run":null,"last_status":null}],
         "webhooks":["paid"],"down":[{"kind":"table","name":"items"}]}])"));
    EXPECT_EQ(inventory["tables"][0]["source"], json(R"({"connector":"shop","stream":"all"})"));
    const auto last_status = [&] { return console_inventory(caller())["connectors"][1]["streams"][0]["last_status"]; };
    space.execute("UPDATE _tavro_connector_schedule SET last_run='2026-03-04 10:00:00', last_status='refused: none'");
    EXPECT_EQ(last_status(), "refused: none");
    // A run counts, whoever started it.
    space.execute(R"(INSERT INTO _tavro_connector_runs(connector,stream,dry_run,status,started)
        VALUES('shop','all',0,'failed','2026-03-04 11:00:00'), ('shop','all',1,'ok','2026-03-04 12:00:00'))");
    EXPECT_EQ(last_status(), "failed");
    EXPECT_EQ(console_admin_overview(caller(), {})["connectors"], json(R"([
        {"connections":[{"name":"x"}],"name":"broken","version":1,"host":null,"auth":null,
         "secrets":[],"streams":[]},
        {"connections":[{"name":"eu"}],"name":"shop","version":3,"host":"https://shop.example/v1",
         "auth":"bearer",
         "secrets":[{"name":"key","label":"Key","help":null,"set":true},
                    {"name":"other","label":null,"help":null,"set":false}],
         "streams":[{"name":"all","table":"items","every_minutes":5}]}])"));
}

TEST_F(ConsoleData, RowsAreCountedUnderTheTablesOwnName) {
    space.execute(
        R"(CREATE TABLE ab AS SELECT 1 AS i; CREATE TABLE "a""b" AS SELECT i FROM ab UNION ALL SELECT 0;
        CREATE VIEW v AS SELECT 1;
        INSERT INTO _tavro_tables(name,kind) VALUES('ab','table'),('a"b','table'),('gone','table'),('v','view'))");
    EXPECT_EQ(console_overview(caller(), {})["tables"], json(R"([
        {"name":"a\"b","kind":"table","rows":2,"rows_capped":false},
        {"name":"ab","kind":"table","rows":1,"rows_capped":false},
        {"name":"gone","kind":"table","rows":null,"rows_capped":false},
        {"name":"v","kind":"view","rows":null,"rows_capped":false}])"));
}

}  // namespace
}  // namespace tavro::test
