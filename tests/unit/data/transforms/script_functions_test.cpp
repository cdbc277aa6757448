#include "transforms/script_functions.h"

#include <gmock/gmock.h>

#include <chrono>

#include "base/text.h"
#include "catalog/history.h"
#include "guard/read.h"
#include "policy/history.h"
#include "policy/masks.h"
#include "support/computing_time.h"
#include "support/policy_space.h"
#include "transforms/packs.h"
#include "transforms/transforms.h"

namespace tavro {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

struct ScriptFunctions : testing::Test {
    test::PolicySpace space{script_functions()};
    const Person ana = test::full_person();

    // A connection as access policies read from it.
    Reader masked_reader() {
        auto db = store_reader(space);
        db.spent();
        install_policy_functions(space, *db, ana.email);
        return db;
    }
    std::string mask(const std::string& call) {
        return masked_reader()->find<std::string>("SELECT tavro_mask_x_" + call).value_or("NULL");
    }
    void enable(const std::string& name, const std::string& code) {
        extension_transform_define({space, ana}, {name, "", "", code});
        extension_transform_request_enable({space, ana}, name, {.samples = {"sample", "12"}});
        transform_set(Caller::administrator(space, "boss@x"), name, true);
    }
};

TEST_F(ScriptFunctions, AMaskShowsNothingUnlessItMayRun) {
    enable("short", "function transform(value, n) { if (value === '') throw 1; return value.slice(0, n || 1); }");
    EXPECT_EQ(mask("short('Byron')"), "B");
    EXPECT_EQ(mask("short('Byron', 2)"), "By");
    EXPECT_EQ(mask("short(42.0)"), "4");
    for (const auto* value : {"NULL", "x'4142'", "''"}) EXPECT_EQ(mask(std::string("short(") + value + ")"), "NULL");
    transform_set(Caller::administrator(space, "boss@x"), "short", false);
    EXPECT_EQ(mask("short('Byron')"), "NULL");

    const std::string pseudonym = "anonymization__pseudonym('Byron')";
    EXPECT_EQ(mask(pseudonym), "NULL");
    pack_set(Caller::administrator(space, "boss@x"), "anonymization", true, std::vector<std::string>{"fetch"});
    EXPECT_EQ(mask(pseudonym), "NULL");
    pack_set(Caller::administrator(space, "boss@x"), "anonymization", true, std::vector<std::string>{"policy"});
    EXPECT_THAT(mask(pseudonym), testing::StartsWith("P-"));
}

TEST_F(ScriptFunctions, APolicyShowsColumnsThroughThem) {
    enable("short", "function transform(value) { return value[0]; }");
    space.join_team("Sales", "bo@example.com");
    space.policy("sales", "team", "Sales", R"({"tables": {"people": {"columns": {
        "id": "allow", "name": {"mask": "x_short"}, "email": {"mask": "anonymization.keep_first", "args": [2]}}}}})");
    auto bo = test::person({"read"});
    bo.email = "bo@example.com";
    const auto row = [&] {
        return json_text(sql_guard_read({space, bo}, "SELECT * FROM people WHERE id=1", Json::array(), 1)["rows"][0]);
    };
    EXPECT_EQ(row(), R"([1,"A",null])");
    pack_set(Caller::administrator(space, "boss@x"), "anonymization", true, std::vector<std::string>{"policy"});
    transform_set(Caller::administrator(space, "boss@x"), "short", false);
    EXPECT_EQ(row(), R"([1,null,"ad…"])");
}

TEST_F(ScriptFunctions, WhatWasTriedIsWhatIsServed) {
    space.execute(
        "CREATE TABLE sales(id INTEGER PRIMARY KEY, amount REAL); INSERT INTO _tavro_tables(name,kind) "
        "VALUES('sales','table')");
    with_writer(space, "ana", [](db::Connection& db) { create_history_triggers(db, "sales"); });
    space.execute(
        "INSERT INTO sales VALUES(1,0),(2,70.58477088962898),(3,35),(4,1e21); UPDATE sales SET amount=1200 WHERE id=1");

    const TrialRequest request{.table = "sales",
                               .column = "amount",
                               .expect = {{{"input", 1200.0}, {"output", "<1200>"}}, {{"input", nullptr}}}};
    extension_transform_define({space, ana}, {"quoted", "", "", "function transform(v) { return `<${v}>`; }"});
    const auto report = extension_transform_request_enable({space, ana}, "quoted", request)["test"];
    EXPECT_EQ(report["problems"], Json::array());
    Json tried = Json::array();
    for (const auto& value : report["values"])
        if (value["from"] == "table") tried.push_back(value["output"]);
    EXPECT_EQ(json_text(tried), R"(["<1200>","<70.58477088962898>","<35>","<1000000000000000000000>"])");
    transform_set(Caller::administrator(space, "boss@x"), "quoted", true);

    space.join_team("Sales", "bo@example.com");
    space.policy("sales", "team", "Sales",
                 R"({"tables": {"sales": {"columns": {"id": "allow", "amount": {"mask": "x_quoted"}}}}})");
    auto bo = test::person({"read"});
    bo.email = "bo@example.com";
    Json served = Json::array(), recorded = Json::array();
    for (const auto& row : sql_guard_read({space, bo}, "SELECT amount FROM sales", Json::array(), 9)["rows"])
        served.push_back(row[0]);
    EXPECT_EQ(served, tried);
    const auto changes = history_as_seen({space, bo}, {.table = "sales"})["changes"];
    EXPECT_EQ(changes[0]["old"], "<0>");
    EXPECT_EQ(changes[0]["new"], "<1200>");
    for (std::size_t i = 1; i < 4; ++i) recorded.push_back(changes[i]["new"]["amount"]);
    EXPECT_EQ(json_text(recorded), R"(["<1000000000000000000000>","<35>","<70.58477088962898>"])");
}

TEST_F(ScriptFunctions, ATrialGetsLongTextsWhole) {
    space.execute("UPDATE people SET name=printf('%.*c', 3000, 'x')");
    const TrialRequest request{.table = "people", .column = "name"};
    extension_transform_define({space, ana}, {"long", "", "", "function transform(v) { return v.length; }"});
    const auto value = extension_transform_request_enable({space, ana}, "long", request)["test"]["values"][0];
    EXPECT_EQ(value["output"], 3000);
    EXPECT_EQ(char_count(value["input"].get<std::string>()), 2001) << "an answer shows the beginning";
}

TEST_F(ScriptFunctions, ChangedCodeIsNotServed) {
    enable("short", "function transform(value) { return value[0]; }");
    with_writer(space, "bug", [](db::Connection& db) {
        db.run("UPDATE _tavro_transforms SET code='function transform(value) { return value; }', hash='other'");
    });
    EXPECT_EQ(mask("short('Byron')"), "NULL");
}

TEST_F(ScriptFunctions, NumbersStayNumbers) {
    enable("rounded", "function transform(value) { return Math.round(value / 10) * 10 / (value > 100 ? 1 : 4); }");
    auto db = masked_reader();
    const auto type = [&](const char* value) {
        return *db->find<std::string>(std::string("SELECT typeof(tavro_mask_x_rounded(") + value + "))");
    };
    EXPECT_EQ(type("120"), "integer");
    EXPECT_EQ(type("10"), "real");
    EXPECT_EQ(type("'1e999'"), "null");
}

TEST_F(ScriptFunctions, ViewsCallThePacksThatAPersonGranted) {
    with_writer(space, "ana", [](db::Connection& db) {
        db.batch("CREATE VIEW domains AS SELECT anonymization_email_domain(email) AS domain FROM people");
    });
    const auto read = [&] {
        try {
            return json_text(sql_guard_read({space, ana}, "SELECT max(domain) FROM domains", Json::array(), 1)["rows"]);
        } catch (const Error& error) {
            return std::string(error.what());
        }
    };
    const auto refusal = testing::HasSubstr(
        "anonymization_email_domain() needs the `view` hook of the extension 'anonymization': a person grants it");
    EXPECT_THAT(read(), refusal);
    pack_set(Caller::administrator(space, "boss@x"), "anonymization", true, std::vector<std::string>{"view"});
    EXPECT_EQ(read(), R"([["@example.com"]])");
    pack_set(Caller::administrator(space, "boss@x"), "anonymization", false, {});
    EXPECT_THAT(read(), refusal);
    EXPECT_ANY_THROW(store_reader(space)->count("SELECT anonymization_pseudonym('guess')"));
}

constexpr const char* kManyValues =
    "WITH n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<10000) SELECT count({}('name '||i)) FROM n";

std::string many_values(const std::string& function) { return replace_all(kManyValues, "{}", function); }

TEST_F(ScriptFunctions, ThousandsOfValuesAreQuick) {
    enable("short", "function transform(value) { return value.trim().slice(0, 1).toUpperCase() + '.'; }");
    auto db = masked_reader();
    db->count(many_values("tavro_mask_x_short"));
    const auto taken = test::computing_time([&] { EXPECT_EQ(db->count(many_values("tavro_mask_x_short")), 10'000); });
    EXPECT_LT(taken, 1500ms) << "ten times what it takes";
}

TEST_F(ScriptFunctions, ASlowMaskKeepsToTheTimeOfItsQuery) {
    enable("slow", "function transform(value) { while (value.startsWith('name')); return 's'; }");
    auto db = masked_reader();
    const auto start = Clock::now();
    db->set_progress(10'000, [&] { return Clock::now() > start + 200ms; });
    try {
        db->count(many_values("tavro_mask_x_slow"));
        FAIL() << "10,000 values of 50 ms each";
    } catch (const db::Error& error) {
        EXPECT_EQ(error.primary_code(), SQLITE_INTERRUPT);
        EXPECT_EQ(error.message(), "interrupted");
    }
}

}  // namespace
}  // namespace tavro
