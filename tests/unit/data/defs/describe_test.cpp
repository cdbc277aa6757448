#include "defs/describe.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/text.h"
#include "catalog/history.h"
#include "catalog/rows.h"
#include "catalog/stream_tables.h"
#include "catalog/tables.h"
#include "defs/views.h"
#include "guard/read.h"
#include "support/policy_space.h"

namespace tavro {
namespace {

using test::error_of;
using test::full_person;
using test::person;
using test::Space;

std::string names_in(const Json& entries) {
    std::vector<std::string> names;
    for (const auto& entry : entries) names.push_back(entry["name"]);
    return join(names, " ");
}

class Describe : public testing::Test {
  protected:
    Describe() {
        table_define({space, full_person()}, {.name = "orders",
                                              .columns = {{"code", "text", "as printed"}, {"amount", "real"}},
                                              .primary_key = {"code"},
                                              .description = "sales"});
        table_define({space, full_person()}, {.name = "pay", .columns = {{"salary", "real"}}});
        with_writer(space.store, "x", [](db::Connection& db) {
            sealed_table_create(db, {.connector = "crm", .name = "deals", .target_table = "deals", .mapping = {"ref"}});
            db.batch(R"sql(
INSERT INTO orders(code, amount) VALUES('a', 1), ('b', 2), ('c', 3);
INSERT INTO _tavro_writeback(connector, stream, state, hash) VALUES('crm', 'deals', 'on', 'new');
INSERT INTO _tavro_outbox(table_name, op, row_key, payload, idempotency_key, status) VALUES
    ('deals', 'create', 'a', '', 'a', 'queued'), ('deals', 'update', 'b', '', 'b', 'failed'),
    ('deals', 'update', 'c', '', 'c', 'failed'), ('deals', 'update', 'd', '', 'd', 'done');
INSERT INTO _tavro_tasks(kind, policy, subject, reason, resolved_at) VALUES('policy_review', 'p', 'orders', 'r', NULL),
    ('policy_review', 'p', 'pay', 'r', 'now'))sql");
        });
    }
    Space space;
};

TEST_F(Describe, AWorkspaceAsThePersonSeesIt) {
    const auto answer = workspace_describe({space, person({"write", "read"}, {"pay", "orders.amount"})});
    ASSERT_EQ(answer["tables"].size(), 2U);
    auto deals = answer["tables"][0];
    EXPECT_EQ(names_in(deals["columns"]), "ref");
    deals.erase("columns");
    EXPECT_EQ(
        json_text(deals),
        R"({"name":"deals","description":"Sealed: filled only by the stream crm/deals.","owner":"connector:crm/deals",)"
        R"("sealed":true,"detached":false,"write_back":"off","pending":1,"needs_attention":2,)"
        R"("active_rows":"deals_active"})");
    auto orders = answer["tables"][1];
    EXPECT_EQ(json_text(orders["columns"][0]), R"({"name":"code","type":"text","description":"as printed"})");
    EXPECT_EQ(names_in(orders["columns"]), "code");
    EXPECT_EQ(
        names_in(answer["system_columns"]),
        "_connection _deleted_at _import_id _loaded_at _seen_at _source_created_at _source_deleted_at _source_hash "
        "_source_id _source_updated_at _sync_error _sync_state _updated_at");
    EXPECT_FALSE(orders.contains("write_back"));
    auto rest = answer;
    rest.erase("tables");
    rest.erase("system_columns");
    EXPECT_EQ(json_text(rest),
              R"({"workspace":"default","your_rights":["read","write"],"hidden_from_you":["pay","orders.amount"],)"
              R"("you":"ana@example.com"})");
    EXPECT_EQ(workspace_describe({space, full_person()})["policy_review_tasks"], "1 open: `policy_list` shows them");
}

TEST_F(Describe, ATableWithSomeOfItsRows) {
    const auto bo = person({"read"}, {"orders.amount", "pay"});
    auto answer = table_describe({space, bo}, "orders", 2);
    EXPECT_EQ(answer["row_count"], 3);
    EXPECT_EQ(answer["sample"]["columns"], Json({"code", "_import_id", "_loaded_at", "_updated_at"}));
    EXPECT_EQ(answer["sample"]["rows"].size(), 2U);
    EXPECT_EQ(answer["sample"]["truncated"], false);
    answer.erase("sample");
    answer.erase("columns");
    EXPECT_EQ(
        json_text(answer),
        R"({"table":"orders","row_count":3,"owner":null,"sealed":false,"detached":false,"primary_key":["code"]})");
    EXPECT_FALSE(table_describe({space, person({"read"}, {"orders.code"})}, "orders", 0).contains("primary_key"));
    EXPECT_FALSE(table_describe({space, bo}, "orders", 0).contains("sample"));
    EXPECT_EQ(error_of([&] {
                  table_describe({space, bo}, "pay", 2);
              }),
              "table 'pay' unknown. Tables in this space: deals, orders.");
}

TEST_F(Describe, ViewsAreFoundAgain) {
    view_define({space, full_person()},
                {.name = "paid", .sql = "SELECT code, amount FROM orders", .description = "for the monthly report"});
    view_define({space, full_person()}, {.name = "kept", .sql = "SELECT salary FROM pay", .persisted = true});
    EXPECT_EQ(json_text(workspace_describe({space, full_person()})["views"]),
              R"([{"name":"kept","description":"","columns":["salary"],"persisted":true},)"
              R"({"name":"paid","description":"for the monthly report","columns":["code","amount"]}])");
    const auto bo = person({"read"}, {"pay"});
    EXPECT_EQ(names_in(workspace_describe({space, bo})["views"]), "paid");
    auto paid = table_describe({space, bo}, "paid", 1);
    EXPECT_EQ(json_text(paid["sample"]["rows"]), R"([["a",1.0]])");
    paid.erase("sample");
    EXPECT_EQ(json_text(paid),
              R"({"view":"paid","description":"for the monthly report","row_count":3,"columns":["code","amount"]})");
    EXPECT_EQ(error_of([&] {
                  table_describe({space, bo}, "kept", 1);
              }),
              "table 'kept' unknown. Tables in this space: deals, orders.");
}

TEST_F(Describe, ALargeSpaceNamesItsLastTablesOnlyAndCountsNoRowsForLong) {
    with_writer(space.store, "x", [](db::Connection& db) {
        for (int i = 0; i < 400; ++i) {
            const auto name = fmt::format("t{:03}", i);
            db.run(fmt::format("CREATE TABLE {}(a, b, c, d, e, f, g, h, i, j)", name));
            db.run("INSERT INTO _tavro_tables(name,kind,description) VALUES(?,'table','what people sell')", name);
        }
        db.batch(
            "WITH n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<40000) INSERT INTO t007(a) SELECT zeroblob(3500) "
            "FROM n");
    });
    const auto answer = workspace_describe({space, full_person()});
    EXPECT_LT(json_text(answer).size(), 55'000U);
    EXPECT_EQ(answer["tables"].size() + answer["more_tables"].size(), 403U);
    EXPECT_EQ(answer["more_tables"].back(), "t399");
    const auto large = table_describe({space, full_person()}, "t007", 0);
    EXPECT_EQ(large["columns"].size(), 10U);
}

TEST(DescribeUnderPolicy, ShowsWhatThePolicyGrants) {
    test::PolicySpace space;
    space.join_team("Sales", "ana@example.com");
    space.policy("sales", "team", "Sales", R"({"tables": {"people": {"rows": "region='north'",
        "columns": {"id": "allow", "name": {"mask": "initial"}, "region": "allow"}}}})");
    const auto ana = person({"read", "write"});
    const auto workspace = workspace_describe({space, ana});
    ASSERT_EQ(workspace["tables"].size(), 1U);
    const auto& columns = workspace["tables"][0]["columns"];
    ASSERT_EQ(columns.size(), 3U);
    EXPECT_EQ(json_text(columns[0]), R"({"name":"id","type":"integer","description":""})");
    EXPECT_EQ(columns[1]["masked"], "mask(initial)");
    EXPECT_EQ(workspace["access_policy"].get<std::string>().size(), 128U);

    const auto people = table_describe({space, ana}, "people", 10);
    EXPECT_EQ(people["row_count"], 2);
    EXPECT_EQ(json_text(people["sample"]["rows"]), R"([[1,"A.","north"],[3,"C.","north"]])");
    EXPECT_EQ(people["access_policy"].get<std::string>().size(), 120U);
    EXPECT_EQ(error_of([&] {
                  table_describe({space, ana}, "orders", 0);
              }),
              "table 'orders' unknown. Tables in this space: people.");

    with_writer(space.store, "x", [](db::Connection& db) {
        create_history_triggers(db, "people");
        db.batch("UPDATE people SET name='Eda Lovelace', salary=1 WHERE id=1");
    });
    EXPECT_EQ(table_history({space, ana}, {.table = "people"})["changes"][0]["new"], "E.");
    const std::vector<Json> rows = {{{"id", 1}, {"salary", 9}}};
    EXPECT_EQ(error_of([&] {
                  upsert_rows({space, ana}, {.table = "people", .rows = rows, .key_columns = {"id"}});
              }),
              "row 0: column 'salary' unknown in people. Columns: id, name, region");
}

TEST(DescribeActiveRows, NamesTheViewToThoseWhoCanReadIt) {
    test::PolicySpace space;
    with_writer(space.store, "x", [](db::Connection& db) {
        sealed_table_create(db, {.connector = "crm",
                                 .name = "deals",
                                 .target_table = "deals",
                                 .mapping = {"won_at", "pay"},
                                 .types = {{"won_at", "datetime"}}});
        db.batch("INSERT INTO deals(_source_id, _deleted_at) VALUES('a', NULL), ('b', '2026-01-01 00:00:00')");
    });
    const auto expect_named = [&](const Person& reader, bool named) {
        const auto deals = table_describe({space, reader}, "deals", 0);
        EXPECT_EQ(deals.contains("active_rows"), named);
        const auto refusal = error_of([&] {
            const auto read =
                sql_guard_read({space, reader}, "SELECT count(*), max(won_at) FROM deals_active", Json::array(), 1);
            EXPECT_EQ(read["rows"][0][0], 1);
        });
        EXPECT_EQ(refusal.empty(), named) << refusal;
        EXPECT_EQ(error_of([&] { table_describe({space, reader}, "deals_active", 0); }).empty(), named);
    };
    expect_named(person({"read"}), true);
    EXPECT_THAT(table_describe({space, person({"read"})}, "deals", 0)["sql_note"].dump(),
                testing::HasSubstr("datetime(column) >= datetime('now', '-24 hours')"));
    for (const char* hidden : {"deals.pay", "deals_active"}) expect_named(person({"read"}, {hidden}), false);

    space.join_team("Sales", "ana@example.com");
    const auto grant = [&](const char* columns) {
        space.policy("sales", "team", "Sales", std::string(R"({"tables":{"deals":{"columns":)") + columns + "}}}");
    };
    grant(R"({"won_at":"allow","_deleted_at":"allow"})");
    expect_named(person({"read"}), true);
    grant(R"({"won_at":"allow"})");
    expect_named(person({"read"}), false);
}

}  // namespace
}  // namespace tavro
