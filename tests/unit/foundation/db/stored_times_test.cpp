#include "db/stored_times.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "base/time.h"
#include "db/connection.h"

namespace tavro {
namespace {

using namespace std::chrono_literals;

TEST(StoredTimes, KnowWhatAWrongClockLeavesBehind) {
    const struct {
        std::chrono::seconds from_now;
        bool is_recent, is_over;  // for a period of an hour
    } cases[] = {
        {-24h, false, true}, {-61min, false, true},    {-59min, true, true},  {0s, true, true},
        {30s, true, false},  {30min, false, false},    {60min, false, false}, {62min, false, true},
        {24h, false, true},  {24h * 365, false, true},
    };
    auto db = db::Connection::writer(":memory:");
    for (const auto& [from_now, is_recent, is_over] : cases) {
        const auto time = fmt::format("datetime('now', '{} seconds')", from_now.count());
        EXPECT_EQ(db.count("SELECT " + sql::is_recent(time, "'1 hour'")), is_recent) << from_now.count();
        EXPECT_EQ(db.count("SELECT " + sql::is_over(time, "'1 hour'")), is_over) << from_now.count();
        const auto stored = unix_seconds() + from_now.count();
        EXPECT_EQ(tavro::is_recent(stored, 1h), is_recent) << from_now.count();
        EXPECT_EQ(tavro::is_over(stored, 1h), is_over) << from_now.count();
    }
    EXPECT_EQ(db.count("SELECT " + sql::is_recent("NULL", "'1 hour'") + " IS NULL"), 1);
}

}  // namespace
}  // namespace tavro
