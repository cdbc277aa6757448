#include "defs/checks.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <utility>

#include "defs/views.h"
#include "support/space.h"
#include "unit/data/defs/shop.h"

namespace tavro {
namespace {

using test::error_of;
using test::full_person;
using test::person;
using testing::StartsWith;

class Checks : public testing::Test {
  protected:
    void define(const std::string& name, const std::string& sql, const std::string& severity = "error") {
        check_define({shop, ana}, {.name = name, .sql = sql, .severity = severity});
    }
    std::string stored() {
        return shop.json_rows("SELECT check_name, ok, violations FROM _tavro_check_results ORDER BY id");
    }

    test::Shop shop;
    Person ana = full_person();
};

TEST_F(Checks, FindTheRowsInViolation) {
    define("no_city", "SELECT id FROM customers WHERE city IS NULL; ");
    define("big", "SELECT * FROM orders WHERE amount>5 -- two", "warning");
    define("sound", "SELECT * FROM orders WHERE amount IS NULL");
    define("gone", "SELECT * FROM orders");
    shop.execute("UPDATE _tavro_checks SET sql='SELECT * FROM nowhere' WHERE name='gone'");

    const auto answer = check_run({shop, ana}, {});
    EXPECT_EQ(answer["failing_errors"], 2);
    const auto& checks = answer["checks"];
    ASSERT_EQ(checks.size(), 4u);
    EXPECT_EQ(checks[0]["violations"], 2);
    EXPECT_EQ(checks[1]["check"], "gone");
    EXPECT_EQ(checks[1]["ok"], false);
    EXPECT_TRUE(checks[1].contains("error"));
    EXPECT_EQ(json_text(checks[2]["sample"]["rows"]), "[[3]]");
    EXPECT_EQ(json_text(checks[3]), R"({"check":"sound","severity":"error","ok":true,"violations":0,"sample":null})");
    EXPECT_EQ(stored(), R"([["big",0,2],["gone",0,null],["no_city",0,1],["sound",1,0]])");

    const std::vector<std::string> names = {"sound", "soud"};
    const auto some = check_run({shop, ana}, names);
    EXPECT_EQ(some["failing_errors"], 1);
    EXPECT_EQ(some["checks"].size(), 2u);
    EXPECT_EQ(json_text(some["checks"][1]),
              R"({"check":"soud","ok":false,"error":"check 'soud' unknown. Checks: big, gone, no_city, sound."})");
}

TEST_F(Checks, RefuseWhatCannotRun) {
    EXPECT_EQ(error_of([&] { define("c", "UPDATE orders SET id=1"); }), "a check must be a SELECT (or WITH) statement");
    EXPECT_EQ(error_of([&] { define("c", "SELECT 1", "Error"); }), "severity: error | warning | info");
    EXPECT_THAT(error_of([&] { define("c", "SELECT vals FROM _tavro_connector_secrets"); }),
                StartsWith("check not saved: "));
    EXPECT_EQ(shop.json_rows("SELECT name FROM _tavro_checks UNION SELECT object FROM _tavro_deps"), "[]");
}

TEST_F(Checks, ForgetWhatAnEarlierSqlFound) {
    const auto current = [&] { return shop.json_rows("SELECT ok FROM _tavro_check_results WHERE NOT outdated"); };
    define("big", "SELECT * FROM orders WHERE amount>5");
    check_run({shop, ana}, {});
    define("big", "SELECT * FROM orders WHERE amount>5", "warning");
    EXPECT_EQ(current(), "[[0]]");
    define("big", "SELECT * FROM orders WHERE amount>50");
    EXPECT_EQ(current(), "[]");
}

TEST_F(Checks, CanBeTakenAway) {
    define("big", "SELECT * FROM orders WHERE amount>5");
    define("named", "SELECT * FROM customers WHERE name IS NULL");
    check_run({shop, ana}, {});
    const auto refusal = [&](const char* name, const Person& who) {
        return error_of([&] { check_remove({shop, who}, name); });
    };
    EXPECT_THAT(refusal("big", person({"read", "schema"})), testing::HasSubstr("'destructive'"));
    EXPECT_EQ(refusal("named", person({"read", "schema", "destructive"}, {"customers"})),
              "check 'named' unknown. Checks: big.");
    shop.execute("DROP TABLE orders; DELETE FROM _tavro_tables WHERE name='orders'");
    check_remove({shop, ana}, "big");
    EXPECT_EQ(shop.json_rows("SELECT name FROM _tavro_checks UNION ALL SELECT object FROM _tavro_deps"),
              R"([["named"],["named"]])");
    EXPECT_EQ(refusal("big", ana), "check 'big' unknown. Checks: named.");
    define("big", "SELECT * FROM customers WHERE id>5");
    EXPECT_EQ(shop.json_rows("SELECT ok FROM _tavro_check_results WHERE check_name='big' AND NOT outdated"), "[]");
}

TEST(ChecksDuringARefresh, AreStoredUnlessTheyOrWhatTheyReadWereRedefined) {
    std::function<void(db::Connection&)> before_write;
    test::Space space({.install_functions = [&](Store&, db::Connection& db) {
        if (before_write && !sqlite3_db_readonly(db.handle(), "main")) std::exchange(before_write, nullptr)(db);
    }});
    with_writer(space.store, "boss", [](db::Connection& db) {
        db.batch(
            "CREATE TABLE people(id); CREATE TABLE _tavro_mv_kept(id); CREATE VIEW kept AS SELECT * FROM _tavro_mv_kept;"
            "INSERT INTO _tavro_checks(name,sql,severity) VALUES('c','SELECT * FROM kept','error')");
    });
    const auto stored_after = [&](const char* change) {
        before_write = [&](db::Connection& db) { db.batch(change); };
        check_run({space, person({"read"})}, {});
        return store_reader(space)->count("SELECT count(*) FROM _tavro_check_results");
    };
    EXPECT_EQ(stored_after("DROP VIEW kept; DROP TABLE _tavro_mv_kept; CREATE TABLE _tavro_mv_kept(id);"
                           "CREATE VIEW kept AS SELECT * FROM _tavro_mv_kept; CREATE TABLE other(id);"),
              1);
    EXPECT_EQ(stored_after("DROP VIEW kept; CREATE VIEW kept AS SELECT * FROM people"), 1);
    EXPECT_EQ(stored_after("UPDATE _tavro_checks SET sql='SELECT id FROM kept'"), 1);
}

TEST_F(Checks, SayNothingForTheHealthWhenTheyAreCancelled) {
    define(
        "long",
        "WITH n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n LIMIT 100000) SELECT * FROM orders WHERE id IN n AND id<0");
    std::stop_source nobody_waits;
    nobody_waits.request_stop();
    EXPECT_EQ(check_run({shop, ana, nobody_waits.get_token()}, {})["failing_errors"], 1);
    EXPECT_EQ(stored(), "[]");
}

// "No violations" in what one person sees would turn everybody's health report green.
TEST_F(Checks, CountForTheHealthWhenTheyReadAllThatIsStored) {
    shop.execute(
        "CREATE TABLE leads(id INTEGER PRIMARY KEY, name TEXT, phone TEXT, _raw TEXT);"
        "INSERT INTO leads VALUES(1,'Ana','','{}'); INSERT INTO _tavro_tables(name,kind) VALUES('leads','table')");
    view_define({shop, ana}, {.name = "people", .sql = "SELECT id, city FROM customers"});
    define("few", "SELECT * FROM orders WHERE amount IS NULL");
    define("named", "SELECT id FROM leads WHERE name IS NULL");
    define("raw", "SELECT id FROM leads WHERE _raw IS NOT NULL");
    define("whole", "SELECT * FROM people WHERE id<0");
    const auto stored_of = [&](const Person& reader) {
        shop.execute("DELETE FROM _tavro_check_results");
        EXPECT_EQ(check_run({shop, reader}, {})["checks"].size(), 4u) << "it is answered all the same";
        return shop.rows("SELECT check_name FROM _tavro_check_results ORDER BY id");
    };
    EXPECT_EQ(stored_of(ana), "few named raw whole");
    EXPECT_EQ(stored_of(person({"read"}, {"leads.phone"})), "few named whole") << "the record reads as NULL";

    auto chat = ana;
    chat.client = "chat";
    shop.policy("chat", "client", "chat", R"({"tables": {"leads": {"columns": {"phone": {"mask": "initial"}}}}})");
    EXPECT_EQ(stored_of(chat), "few named whole");
    shop.policy("chat", "client", "chat", R"({"tables": {"leads": {"columns": {"name": {"mask": "initial"}}}}})");
    EXPECT_EQ(stored_of(chat), "few whole");

    shop.bind_by_policy(ana);
    shop.execute(
        "UPDATE _tavro_policy_versions SET spec=json_set(spec, '$.tables.orders.rows', 'amount>5', '$.tables.leads', "
        "json('{\"columns\":{\"id\":\"allow\",\"name\":\"allow\",\"_raw\":\"allow\"}}')) WHERE name='p'");
    EXPECT_EQ(stored_of(ana), "named raw whole");
}

}  // namespace
}  // namespace tavro
