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

}  // namespace
}  // namespace tavro
