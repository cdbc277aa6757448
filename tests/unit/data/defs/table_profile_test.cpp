#include "defs/table_profile.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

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
