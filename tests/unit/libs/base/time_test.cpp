#include "base/time.h"

#include <gtest/gtest.h>

namespace tavro {
namespace {

struct DateCase {
    const char *text, *pattern, *date;  // null where the text does not read
};

TEST(Time, ReadsDatesByPattern) {
    const DateCase cases[] = {
        {"2024-03-05", "%Y-%m-%d", "2024-03-05"},
        {"2024-3-5", "%Y-%m-%d", "2024-03-05"},
        {"05/03/24", "%d/%m/%y", "2024-03-05"},
        {"5 Feb 1999", "%d %b %Y", "1999-02-05"},
        {"5 february 1999", "%d %B %Y", "1999-02-05"},
        {"2024 366", "%Y %j", "2024-12-31"},
        {"2023 366", "%Y %j", nullptr},
        {"2024-02-30", "%Y-%m-%d", nullptr},
        {"2024-03-05 ", "%Y-%m-%d", nullptr},
        {"2024-03", "%Y-%m", nullptr},
        {"2024-03-05 10:20:30.25", "%Y-%m-%d %H:%M:%S%.f", "2024-03-05"},
        {"2024-03-05 10:20:30", "%Y-%m-%d %H:%M:%S%.f", "2024-03-05"},
        {"2024-03-05 10:20:30.", "%Y-%m-%d %H:%M:%S%.f", nullptr},
        {"2024-03-05 24:00:00", "%Y-%m-%d %H:%M:%S", nullptr},
    };
    for (const auto& [text, pattern, date] : cases) {
        const auto read = parse_date_time(text, pattern);
        ASSERT_EQ(read.has_value(), date != nullptr) << text << " by " << pattern;
        if (read) {
            EXPECT_EQ(date_text(read->date), date) << text;
        }
    }
}

TEST(Time, ReadsMomentsInEveryFormThatServicesWrite) {
    for (const auto* text : {"2025-03-04T09:00:00Z", "2025-03-04 09:00", "2025-03-04T10:00:00.000+0100",
                             "2025-03-04t05:30:00-03:30", "2025-03-04T11:00:00+02"})
        EXPECT_EQ(utc_text(parse_moment(text).value()), "2025-03-04 09:00:00") << text;
    EXPECT_LT(parse_moment("2025-03-04T09:00:00.120Z"), parse_moment("2025-03-04T09:00:00.1201Z"));
    EXPECT_LT(parse_moment("2025-03-04"), parse_moment("9999-12-31"));
    for (const auto* text :
         {"", "monday", "2025-02-30", "2025-03-04T", "2025-03-04T10:00:00+", "2025-03-04T10:00:00 CET"})
        EXPECT_FALSE(parse_moment(text)) << text;
}

TEST(Time, WritesUtcAsTheDatabaseDoes) { EXPECT_EQ(utc_text(Clock::from_time_t(1735689599)), "2024-12-31 23:59:59"); }

}  // namespace
}  // namespace tavro
