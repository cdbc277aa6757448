#include "imports/dates.h"

#include <algorithm>

#include "base/ascii.h"
#include "base/text.h"
#include "base/time.h"

namespace tavro {

namespace {

// In a shape, "0" stands for any digit and "T" for a "T" or a blank.
bool has_shape(std::string_view text, std::string_view shape) {
    return std::ranges::equal(text, shape, [](char c, char expected) {
        if (expected == '0') return is_digit(c);
        if (expected == 'T') return c == 'T' || c == ' ';
        return c == expected;
    });
}

bool is_iso_date(std::string_view text) {
    if (text.find('\n') != text.npos) return false;
    return has_shape(text, "0000-00-00") || has_shape(text.substr(0, 16), "0000-00-00T00:00");
}

struct Readings {
    std::optional<std::string> day_first, month_first;
};

Readings readings(std::string_view cell) {
    const auto day_end = cell.find_first_of("T ");
    std::string day(cell.substr(0, day_end));
    std::ranges::replace_if(
        day, [](char c) { return c == '/' || c == '.'; }, '-');
    if (day.rfind('-') + 5 != day.size()) return {};

    std::string time;
    if (day_end != cell.npos) {
        time = cell.substr(day_end + 1);
        if (time.find(':') == 1) time.insert(0, 1, '0');
        if (!has_shape(time, "00:00") && !has_shape(time, "00:00:00")) return {};
        time.insert(0, 1, ' ');
    }
    const auto read = [&](const char* pattern) -> std::optional<std::string> {
        const auto date = parse_date_time(day, pattern);
        if (!date) return std::nullopt;
        return date_text(date->date) + time;
    };
    return {.day_first = read("%d-%m-%Y"), .month_first = read("%m-%d-%Y")};
}

}  // namespace

void DateOrder::learn(std::string_view cell) {
    const auto [day_first, month_first] = readings(trim(cell));
    seen_ |= day_first || month_first;
    day_first_ |= day_first && !month_first;
    month_first_ |= month_first && !day_first;
}

DateOrder::Reading DateOrder::read(std::string_view cell) const {
    if (is_iso_date(cell)) return {std::string(cell)};
    auto [day_first, month_first] = readings(cell);
    if (!month_first) return {std::move(day_first)};
    if (!day_first) return {std::move(month_first)};
    if (day_first_ && month_first_ && *day_first != *month_first) return {.date = std::nullopt, .unclear = true};
    return {month_first_ ? std::move(month_first) : std::move(day_first)};
}

std::string_view DateOrder::text() const {
    if (!seen_) return {};
    if (!month_first_) return "day first";
    return day_first_ ? "both" : "month first";
}

}  // namespace tavro
