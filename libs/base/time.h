#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <ratio>
#include <string>
#include <string_view>

namespace tavro {

using Clock = std::chrono::system_clock;

// "YYYY-MM-DD HH:MM:SS" in UTC, as SQL datetime('now') writes it.
std::string utc_text(Clock::time_point time = Clock::now());

// The same moment as "YYYY-MM-DDTHH:MM:SSZ".
std::string rfc3339_text(Clock::time_point time = Clock::now());

std::int64_t unix_seconds(Clock::time_point time = Clock::now());

// By no more than this does a clock that keeps time get set back.
inline constexpr std::chrono::seconds kUsualCorrection{60};

// Two questions about a stored time in Unix seconds, which a clock that stood wrong may have given. What is said of
// them in db/stored_times.h holds here too.
bool is_recent(std::int64_t time, std::chrono::seconds period);
bool is_over(std::int64_t end, std::chrono::seconds period);

struct DateTime {
    std::chrono::year_month_day date;
    int hour = 0, minute = 0, second = 0;
};

// Reads a date by a strftime pattern: %Y %y %m %b %B %d %e %j %a %A %H %I %p %M %S %D %T, %.f (an optional fraction
// with its dot), %%, and literals. Fails with a sentence for any other field. %Y takes four digits and no year before
// 1000, %y takes two, and %b a month in any language; other numbers may have fewer digits than their width. The whole
// text must match; 30 February does not exist, and the name of a weekday is not checked. Fields that the pattern lacks:
// the time is 00:00:00, a missing part of the date makes the text unreadable.
std::optional<DateTime> parse_date_time(std::string_view text, std::string_view pattern);

// A time that somebody else wrote. Clock::time_point ends in 2262, and services write 9999-12-31 for "never".
using Moment = std::chrono::sys_time<std::chrono::duration<std::int64_t, std::ratio<1, 10'000'000>>>;

Moment current_moment();

// A moment as web services write it: a date; then, after "T" or a blank, the time with an optional fraction; then "Z",
// an offset such as +01:00, +0100 or +01, or nothing for UTC. Absent for any other text.
std::optional<Moment> parse_moment(std::string_view text);

// "YYYY-MM-DD"
std::string date_text(std::chrono::year_month_day date);

// "5 March 2024"
std::string date_in_words(std::chrono::year_month_day date);

}  // namespace tavro
