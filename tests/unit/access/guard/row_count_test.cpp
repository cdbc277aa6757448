#include "guard/row_count.h"

#include <gtest/gtest.h>

#include "support/policy_space.h"

namespace tavro::test {
namespace {

using namespace std::chrono_literals;

TEST(RowCount, IsExactUnlessItTakesTooLong) {
    Space space;
    space.execute(
        "CREATE TABLE many AS WITH n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n LIMIT 150000) SELECT i FROM n;"
        "CREATE TABLE few AS SELECT i FROM many LIMIT 1000;"
        "CREATE VIEW endless AS WITH n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n) SELECT i FROM n WHERE i<0;"
        "CREATE VIEW slow AS SELECT i FROM few UNION ALL SELECT 1001 UNION ALL SELECT i FROM endless;"
        "CREATE VIEW large AS SELECT i FROM many WHERE i<=15000 UNION ALL SELECT i FROM endless");
    const Caller caller(space, full_person());
    const auto told = [&](const char* source, const CountLimits& limits) {
        return json_text(count_rows(caller, source, limits).told());
    };
    EXPECT_EQ(told("many", {1min}), "150000");
    EXPECT_EQ(told("many", {1min, 150'000}), "150000");
    EXPECT_EQ(told("many", {1min, 100'000}), R"("more than 100,000")");
    // The rows before the endless part take a fraction of this time, also on a busy machine.
    EXPECT_EQ(told("large", {1s}), R"("more than 10,000")");
    EXPECT_EQ(told("slow", {1s}), R"("more than 1,000")");
    EXPECT_EQ(told("endless", {100ms}), "null");
    EXPECT_EQ(error_of([&] { told("gone", {1min}); }).substr(0, 11), "invalid SQL");
}

}  // namespace
}  // namespace tavro::test
