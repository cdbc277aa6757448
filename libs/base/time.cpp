/*
 * Writes points in time as text, and reads dates and moments back. The `take_` functions cut what
 * they match off the front of the caller's view, so they chain in the order of the text; after a
 * failure the view may be partly used up, and the parsers give up. Values gather in a Fields,
 * which date_of turns into a date that the calendar has. Both parsers refuse text that is left
 * over at the end.
 */
#include "base/time.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <span>

#include "base/ascii.h"
#include "base/error.h"
#include "base/months.h"
#include "base/text.h"

namespace tavro {

namespace {

using namespace std::chrono;

// The letters that take_field handles. "%" stays last, because the error message cuts it off and
// names %% by itself. "f" is missing, since it counts only as part of "%.f".
constexpr std::string_view kFields = "YymbBdejaAHIpMSDFT%";

// An earlier one is a misread text.
constexpr int kFirstYear = 1000;

constexpr std::array<std::string_view, 7> kWeekdays = {"monday", "tuesday",  "wednesday", "thursday",
                                                       "friday", "saturday", "sunday"};
constexpr std::array<std::string_view, 12> kMonths = {"January",   "February", "March",    "April",
                                                      "May",       "June",     "July",     "August",
                                                      "September", "October",  "November", "December"};

// Takes a number of `least` to `width` digits off the front of the text.
std::optional<int> take_number(std::string_view& text, std::size_t width, std::size_t least = 1) {
    std::size_t size = 0;
    int number = 0;
    while (size < width && size < text.size() && is_digit(text[size])) number = number * 10 + (text[size++] - '0');
    // Too few digits leave the text untouched.
    if (size < least) return std::nullopt;
    text.remove_prefix(size);
    return number;
}

bool take_word(std::string_view& text, std::string_view word) {
    if (!ascii_iequals(text.substr(0, word.size()), word)) return false;
    text.remove_prefix(word.size());
    return true;
}

// The place, from 1, of the name whose text or first three letters come next, in any case.
std::optional<int> take_name(std::string_view& text, std::span<const std::string_view> names) {
    // The full name goes first, or "March" would lose only "Mar" and leave "ch" behind.
    for (std::size_t i = 0; i < names.size(); ++i)
        if (take_word(text, names[i]) || take_word(text, names[i].substr(0, 3))) return static_cast<int>(i) + 1;
    return std::nullopt;
}

std::optional<int> take_month(std::string_view& text) {
    // Bytes from 0x80 on belong to UTF-8 characters beyond ASCII, so a name such as "März" is
    // taken whole.
    const auto is_letter = [](char c) { return is_alpha(c) || static_cast<unsigned char>(c) >= 0x80; };
    const auto word =
        text.substr(0, static_cast<std::size_t>(std::ranges::find_if_not(text, is_letter) - text.begin()));
    text.remove_prefix(word.size());
    auto rest = word;
    // The English name must fill the whole word: "Sept" matches "Sep" but leaves "t", and so goes
    // on to months_named.
    if (const auto month = take_name(rest, kMonths); month && rest.empty()) return month;
    const auto& named = months_named(word);
    // A word that fits no month, or more than one entry, is refused rather than guessed.
    return named.size() == 1 ? std::optional(named[0].month) : std::nullopt;
}

struct Fields {
    // Absent differs from zero here: date_of must know which parts the pattern gave. The time of
    // day needs no such difference and starts at midnight.
    std::optional<int> year, month, day, day_of_year;
    int hour = 0, minute = 0, second = 0;
    std::optional<int> hour_of_half_day;
    bool afternoon = false;
};

bool take_fields(std::string_view pattern, std::string_view& text, Fields& fields);

// Reads the field of one pattern letter; false when the text does not hold it.
bool take_field(char letter, std::string_view& text, Fields& fields) {
    // Takes up to `width` digits and stores them only when they lie from `least` to `most`. Digits
    // are taken greedily, so "123" for a width of 2 gives 12 and leaves "3".
    const auto take = [&](auto& field, std::size_t width, int least, int most) {
        const auto number = take_number(text, width);
        if (!number || *number < least || *number > most) return false;
        field = *number;
        return true;
    };
    switch (letter) {
        case 'Y':
            fields.year = take_number(text, 4, 4);
            return fields.year && *fields.year >= kFirstYear;
        case 'y':
            fields.year = take_number(text, 2, 2);
            // 68 becomes 2068, and 69 becomes 1969.
            if (fields.year) *fields.year += *fields.year < 69 ? 2000 : 1900;
            return fields.year.has_value();
        case 'm':
            return take(fields.month, 2, 1, 12);
        case 'b':
        case 'B':
            fields.month = take_month(text);
            return fields.month.has_value();
        case 'e':
            // A day below 10 may be padded with one blank, as in " 5".
            if (text.starts_with(' ')) text.remove_prefix(1);
            [[fallthrough]];
        case 'd':
            return take(fields.day, 2, 1, 31);
        case 'a':
        case 'A':
            // The weekday is taken off the text but not kept, so it cannot contradict the date.
            return take_name(text, kWeekdays).has_value();
        case 'j':
            return take(fields.day_of_year, 3, 1, 366);
        case 'H':
            return take(fields.hour, 2, 0, 23);
        case 'I':
            return take(fields.hour_of_half_day, 2, 1, 12);
        case 'p':
            fields.afternoon = take_word(text, "pm");
            return fields.afternoon || take_word(text, "am");
        case 'M':
            return take(fields.minute, 2, 0, 59);
        case 'S':
            // 60 admits a leap second. parse_moment adds it up, so 23:59:60 becomes midnight of
            // the next day, while parse_date_time hands on the 60.
            return take(fields.second, 2, 0, 60);
        case 'D':
            return take_fields("%m/%d/%y", text, fields);
        case 'F':
            return take_fields("%Y-%m-%d", text, fields);
        case 'T':
            return take_fields("%H:%M:%S", text, fields);
        default:
            // Only "%" gets here, because require_known_fields has stopped the other letters of a
            // caller's pattern.
            return take_word(text, "%");
    }
}

// An optional "." with at least one digit.
bool take_fraction(std::string_view& text) {
    if (!text.starts_with('.')) return true;
    std::size_t size = 1;
    while (size < text.size() && is_digit(text[size])) ++size;
    text.remove_prefix(size);
    // The size counts the dot, so 1 means a dot without digits.
    return size > 1;
}

bool take_fields(std::string_view pattern, std::string_view& text, Fields& fields) {
    while (!pattern.empty()) {
        // Comes before the general case, which would take the dot for a field letter.
        if (pattern.starts_with("%.f")) {
            if (!take_fraction(text)) return false;
            pattern.remove_prefix(3);
        } else if (pattern[0] == '%' && pattern.size() > 1) {
            if (!take_field(pattern[1], text, fields)) return false;
            pattern.remove_prefix(2);
        } else {
            // Literals are compared byte by byte, so case and the number of blanks matter.
            if (!text.starts_with(pattern[0])) return false;
            text.remove_prefix(1);
            pattern.remove_prefix(1);
        }
    }
    return true;
}

// A field that nobody reads would otherwise leave every date as it was, which looks like a text without dates.
void require_known_fields(std::string_view pattern) {
    // The step of 2 passes over the field's letter, so the second "%" of "%%" starts no field. A
    // lone "%" at the end is left out and matches as a literal. For an empty pattern, find() gives
    // npos and size() - 1 wraps to the same value, so the loop does not start.
    for (auto at = pattern.find('%'); at < pattern.size() - 1; at = pattern.find('%', at + 2)) {
        if (kFields.find(pattern[at + 1]) != kFields.npos || pattern.substr(at).starts_with("%.f")) continue;
        throw Error(fmt::format("the date format '{}' has the unknown field {}: known are %{}, %.f and %%", pattern,
                                first_chars(pattern.substr(at), 2),
                                fmt::join(kFields.substr(0, kFields.size() - 1), " %")));
    }
}

// The nanoseconds of an optional fraction.
std::optional<Moment::duration> take_part_of_second(std::string_view& text) {
    const auto start = text;
    if (!take_fraction(text)) return std::nullopt;
    std::string digits(start.substr(0, start.size() - text.size()));
    if (digits.empty()) return Moment::duration(0);
    // The dot and seven digits, which count ticks of 100 ns: ".5" becomes ".5000000", or 5,000,000
    // ticks. Further digits are cut off, not rounded.
    digits.resize(8, '0');
    return Moment::duration(parse_integer(digits.substr(1)).value_or(0));
}

// How far the clock of an offset is ahead of UTC.
std::optional<minutes> take_offset(std::string_view& text) {
    if (text.empty() || take_word(text, "z")) return minutes(0);
    // Any other character gives 0 and is refused below, once the rest has been read.
    const int sign = text[0] == '+' ? 1 : text[0] == '-' ? -1 : 0;
    text.remove_prefix(1);
    const auto hour = take_number(text, 2);
    if (text.starts_with(':')) text.remove_prefix(1);
    const auto minute = text.empty() ? 0 : take_number(text, 2);
    if (sign == 0 || !hour || !minute || *hour > 23 || *minute > 59) return std::nullopt;
    // "-05:30" gives -330 minutes. The caller subtracts the offset to reach UTC, so 14:00+01:00 is
    // 13:00.
    return sign * (hours(*hour) + minutes(*minute));
}

std::optional<year_month_day> date_of(const Fields& fields) {
    if (!fields.year) return std::nullopt;
    const year y{*fields.year};
    // Month and day win over a day of the year when the pattern gives both.
    if (fields.month && fields.day) {
        const year_month_day date{y, month(*fields.month), day(*fields.day)};
        return date.ok() ? std::optional(date) : std::nullopt;
    }
    if (!fields.day_of_year) return std::nullopt;
    const year_month_day date{sys_days{y / January / 1} + days{*fields.day_of_year - 1}};
    // Day 366 of a common year lands on 1 January of the next one and is refused. Day 60 is 29
    // February in 2024 and 1 March in 2023.
    return date.year() == y ? std::optional(date) : std::nullopt;
}

}  // namespace

std::string utc_text(Clock::time_point time) {
    // floor() goes to the earlier day before 1970 too, so the time of day is never negative.
    const auto day = floor<days>(time);
    const hh_mm_ss clock(floor<seconds>(time - day));
    return fmt::format("{} {:02}:{:02}:{:02}", date_text(year_month_day(day)), clock.hours().count(),
                       clock.minutes().count(), clock.seconds().count());
}

std::string rfc3339_text(Clock::time_point time) {
    auto text = utc_text(time);
    text[text.find(' ')] = 'T';
    return text + 'Z';
}

std::int64_t unix_seconds(Clock::time_point time) { return duration_cast<seconds>(time.time_since_epoch()).count(); }

bool is_recent(std::int64_t time, seconds period) {
    const auto age = seconds(unix_seconds() - time);
    // A negative age is a time in the future. With a period of 300 seconds, ages from -60 to 300
    // count as recent.
    return age <= period && age >= -kUsualCorrection;
}

bool is_over(std::int64_t end, seconds period) {
    const auto left = seconds(end - unix_seconds());
    // An end further off than the period allows cannot come from a clock that stood right, so it
    // counts as over. With a period of 3600 seconds, 3660 left is still running and 3661 is not.
    return left <= seconds(0) || left > period + kUsualCorrection;
}

std::optional<DateTime> parse_date_time(std::string_view text, std::string_view pattern) {
    // Goes before the text is read, so that a bad pattern fails whatever the text holds.
    require_known_fields(pattern);
    Fields fields;
    if (!take_fields(pattern, text, fields)) return std::nullopt;
    const auto date = date_of(fields);
    if (!text.empty() || !date) return std::nullopt;
    // 12 am becomes 0, 12 pm stays 12 and 1 pm becomes 13. This hour replaces one from %H; without
    // %I, am and pm change nothing.
    if (fields.hour_of_half_day) fields.hour = *fields.hour_of_half_day % 12 + (fields.afternoon ? 12 : 0);
    return DateTime{*date, fields.hour, fields.minute, fields.second};
}

Moment current_moment() { return floor<Moment::duration>(Clock::now()); }

std::optional<Moment> parse_moment(std::string_view text) {
    text = trim(text);
    Fields fields;
    if (!take_fields("%Y-%m-%d", text, fields)) return std::nullopt;
    const auto date = date_of(fields);
    if (!date) return std::nullopt;
    // A date alone is its midnight in UTC.
    if (text.empty()) return sys_days(*date);
    if (!take_word(text, "t") && !take_word(text, " ")) return std::nullopt;
    if (!take_fields("%H:%M", text, fields)) return std::nullopt;
    if (text.starts_with(':') && !take_fields(":%S", text, fields)) return std::nullopt;
    const auto fraction = take_part_of_second(text);
    if (!fraction) return std::nullopt;
    const auto offset = take_offset(text);
    if (!offset || !text.empty()) return std::nullopt;
    // In ticks of 100 ns, 64 bits reach some 29,000 years either way from 1970, so every year of
    // four digits fits.
    return sys_days(*date) + hours(fields.hour) + minutes(fields.minute) + seconds(fields.second) + *fraction - *offset;
}

std::string date_in_words(year_month_day date) {
    // Months count from 1 and the array from 0, so the date must hold a real month.
    return fmt::format("{} {} {}", static_cast<unsigned>(date.day()), kMonths[static_cast<unsigned>(date.month()) - 1],
                       static_cast<int>(date.year()));
}

std::string date_text(year_month_day date) {
    return fmt::format("{:04}-{:02}-{:02}", static_cast<int>(date.year()), static_cast<unsigned>(date.month()),
                       static_cast<unsigned>(date.day()));
}

}  // namespace tavro
