#include "defs/table_profile.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "guard/read.h"
#include "support/full_memory.h"
#include "unit/data/defs/shop.h"

namespace tavro {
namespace {

TEST(TableProfile, CountsWhatThePersonSees) {
    test::Shop shop;
    shop.execute("INSERT INTO customers VALUES(4,'Dan','Lyon')");
    const auto profile = table_profile({shop, test::person({"read"}, {"customers.name"})}, "customers");
    EXPECT_EQ(profile["rows"], 4);
    ASSERT_EQ(profile["columns"].size(), 2u);
    EXPECT_EQ(json_text(profile["columns"][1]),
              R"({"column":"city","type":"text","nulls":1,"distinct":2,"min":"Lyon","max":"Nice",)"
              R"("frequent":[["Lyon",2],["Nice",1]]})");
    EXPECT_EQ(json_text(profile["unavailable"]), "[]");
    EXPECT_THAT(test::error_of([&] {
                    table_profile({shop, test::person({"read"}, {"orders"})}, "orders");
                }),
                testing::StartsWith("table 'orders' unknown. Tables in this space: customers."));
}

// The columns hold what SQLite compares in its own way: numbers of both kinds, and texts and blobs that look like them.
TEST(TableProfile, GroupsAndOrdersValuesAsSqlDoes) {
    test::Shop shop;
    shop.execute(
        "CREATE TABLE readings(value, amount REAL, note TEXT); INSERT INTO _tavro_tables(name,kind) "
        "VALUES('readings','table'); CREATE TABLE kinds(v); INSERT INTO kinds VALUES(NULL), (1), (1.0), (1.5), ('1'), "
        "(x'31'), ('1.0'), (0), (-0.0), (-3), (9007199254740993), (9007199254740992.0), (9223372036854775807), (9e99), "
        "(-9e999), (''), (x''), ('é'), ('z'), (char(0)||'a'), (char(0)||'b'); "
        "WITH n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<9000) INSERT INTO readings SELECT "
        "(SELECT v FROM kinds WHERE rowid=1+i*i%23), i*i%700/7.0, CASE WHEN i%3 THEN 'note '||i*7%5003 END FROM n");
    const auto profile = table_profile({shop, test::full_person()}, "readings");
    ASSERT_EQ(profile["columns"].size(), 3u);
    for (const auto& column : profile["columns"]) {
        const auto name = column["column"].get<std::string>();
        const auto ask = [&](const std::string& sql) {
            return sql_guard_read({shop, test::full_person()}, fmt::format(fmt::runtime(sql), name), Json::array(),
                                  5)["rows"];
        };
        const Json figures = {column["nulls"], column["distinct"], column["min"], column["max"]};
        EXPECT_EQ(figures, ask("SELECT count(*)-count({0}), count(DISTINCT {0}), min({0}), max({0}) FROM readings")[0]);
        EXPECT_EQ(column["frequent"], ask("SELECT {0}, count(*) FROM readings WHERE {0} IS NOT NULL GROUP BY 1 "
                                          "ORDER BY 2 DESC, 1 LIMIT 5"));
    }
}

TEST(TableProfile, TellsTheOtherColumnsWhenOneCannotBeRead) {
    test::Shop shop;
    shop.execute("UPDATE customers SET name=zeroblob(33<<20) WHERE id=2");
    const auto profile = table_profile({shop, test::full_person()}, "customers");
    EXPECT_EQ(profile["columns"].size(), 2u);
    EXPECT_EQ(json_text(profile["unavailable"]),
              R"([{"column":"name","why":"refused: a value or a row in the statement is larger than 32 MB"}])");
}

TEST(TableProfile, CountsTheValuesThatItKeepsAsMemoryOfAStatement) {
    test::Shop shop;
    shop.execute(
        "UPDATE customers SET name=zeroblob(4000000+id); INSERT INTO customers SELECT id+9, "
        "zeroblob(4000009+id), city FROM customers");
    const test::FullMemory full(8 << 20);
    const auto profile = table_profile({shop, test::full_person()}, "customers");
    EXPECT_EQ(profile["columns"].size(), 2u);
    EXPECT_THAT(json_text(profile["unavailable"]), testing::HasSubstr("try again in a moment"));
}

TEST(TableProfile, EndsWhenNobodyWaitsForIt) {
    test::Shop shop;
    shop.execute(
        "WITH n(i) AS (SELECT 10 UNION ALL SELECT i+1 FROM n WHERE i<20000) INSERT INTO customers SELECT i, 'Eve', "
        "'Oslo' FROM n");
    CancelFlag gone;
    gone.raise();
    EXPECT_EQ(test::error_of([&] {
                  table_profile({shop, test::full_person(), gone.token()}, "customers");
              }),
              "refused: cancelled");
}

TEST(TableProfile, NamesTheColumnsForWhichItHasNoTime) {
    test::Shop shop;
    shop.execute(
        "WITH RECURSIVE n(i) AS (SELECT 10 UNION ALL SELECT i+1 FROM n WHERE i<20000) "
        "INSERT INTO customers SELECT i, 'Eve', 'Oslo' FROM n");
    const auto profile = table_profile({shop, test::full_person()}, "customers", std::chrono::seconds(0));
    EXPECT_EQ(profile["rows"], 19994);
    EXPECT_EQ(json_text(profile["columns"]), "[]");
    ASSERT_EQ(profile["unavailable"].size(), 3u);
    EXPECT_EQ(json_text(profile["unavailable"][1]),
              R"({"column":"name","why":"no time was left for it: ask with `sql_query`, for this column alone"})");
}

}  // namespace
}  // namespace tavro
