#include "imports/cells.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "base/ascii.h"
#include "base/json.h"
#include "base/text.h"
#include "base/time.h"

namespace tavro {

namespace {

using Converted = std::variant<db::Value, CellRefusal>;

constexpr std::size_t kShownCharacters = 30;
// Below this a double holds every whole number.
constexpr double kExactIntegers = 9007199254740992;  // 2^53

CellRefusal refusal(std::string_view cell, std::string_view reason) {
    return {fmt::format("'{}' {}", first_chars(cell, kShownCharacters), reason)};
}

bool names_no_finite_number(std::string_view number) {
    if (number.starts_with('+') || number.starts_with('-')) number.remove_prefix(1);
    static constexpr std::array<std::string_view, 3> kWords = {"inf", "infinity", "nan"};
    return std::ranges::any_of(kWords, [&](std::string_view word) { return ascii_iequals(number, word); });
}

Converted real_value(std::string_view cell, std::string_view decimal) {
    const std::string text = normalise_number_text(cell, decimal);
    if (const auto number = parse_number(text)) return *number;
    if (names_no_finite_number(text)) return nullptr;
    return refusal(cell, "is not a number");
}

Converted integer_value(std::string_view cell, std::string_view decimal) {
    const std::string text = normalise_number_text(cell, decimal);
    if (const auto whole = parse_integer(text)) return *whole;
    // "3,0" and "1e3" are whole numbers too.
    const auto number = parse_number(text);
    if (!number || std::trunc(*number) != *number || std::abs(*number) >= kExactIntegers)
        return refusal(cell, "is not an integer");
    return static_cast<std::int64_t>(*number);
}

Converted boolean_value(std::string_view cell, std::string_view) {
    static constexpr std::array<std::string_view, 7> kYes = {"1", "o", "y", "oui", "yes", "true", "vrai"};
    static constexpr std::array<std::string_view, 6> kNo = {"0", "n", "no", "non", "faux", "false"};
    const std::string word = lower(cell);
    if (std::ranges::find(kYes, word) != kYes.end()) return std::int64_t{1};
    if (std::ranges::find(kNo, word) != kNo.end()) return std::int64_t{0};
    return refusal(cell, "is not a boolean");
}

// In a shape, "0" stands for any digit and "T" for a "T" or a blank.
bool has_shape(std::string_view text, std::string_view shape) {
    return std::ranges::equal(text, shape, [](char c, char expected) {
        if (expected == '0') return is_digit(c);
        if (expected == 'T') return c == 'T' || c == ' ';
        return c == expected;
    });
}

// "5/3/2024 9:30" as "2024-03-05 09:30"; absent unless it is a real date, written day first with a year of four digits.
std::optional<std::string> day_first_date(std::string_view cell) {
    const auto day_end = cell.find_first_of("T ");
    std::string day(cell.substr(0, day_end));
    std::ranges::replace_if(
        day, [](char c) { return c == '/' || c == '.'; }, '-');
    if (day.rfind('-') + 5 != day.size()) return std::nullopt;
    const auto date = parse_date_time(day, "%d-%m-%Y");
    if (!date) return std::nullopt;
    if (day_end == cell.npos) return date_text(date->date);

    std::string time(cell.substr(day_end + 1));
    if (time.find(':') == 1) time.insert(0, 1, '0');
    if (!has_shape(time, "00:00") && !has_shape(time, "00:00:00")) return std::nullopt;
    return date_text(date->date) + " " + time;
}

bool is_iso_date(std::string_view text) {
    if (text.find('\n') != text.npos) return false;
    return has_shape(text, "0000-00-00") || has_shape(text.substr(0, 16), "0000-00-00T00:00");
}

Converted date_value(std::string_view cell, std::string_view) {
    if (auto date = day_first_date(cell)) return std::move(*date);
    if (is_iso_date(cell)) return std::string(cell);
    return not_a_date(cell);
}

Converted json_value(std::string_view cell, std::string_view) {
    const auto json = parse_json(cell);
    if (!json) return CellRefusal{"not valid JSON"};
    return json_text(*json);
}

struct Conversion {
    std::string_view column_type;
    Converted (*convert)(std::string_view cell, std::string_view decimal);
};

constexpr std::array<Conversion, 6> kConversions = {{
    {"real", real_value},
    {"integer", integer_value},
    {"boolean", boolean_value},
    {"date", date_value},
    {"datetime", date_value},
    {"json", json_value},
}};

}  // namespace

Converted convert_import_cell(std::string_view cell, std::string_view column_type, std::string_view decimal) {
    cell = trim(cell);
    if (cell.empty()) return nullptr;
    const auto conversion = std::ranges::find(kConversions, column_type, &Conversion::column_type);
    if (conversion == kConversions.end()) return std::string(cell);
    return conversion->convert(cell, decimal);
}

CellRefusal not_a_date(std::string_view cell) { return refusal(cell, "is not a date (ISO 8601, or dd/mm/yyyy)"); }

std::string normalise_number_text(std::string_view cell, std::string_view decimal) {
    std::string text = remove_space(cell);
    const auto last_comma = text.rfind(',');
    const auto last_point = text.rfind('.');
    bool comma_is_decimal = decimal == ",";
    if (decimal == "auto" && last_comma != text.npos) {
        // With both marks the last one is the decimal mark; a single comma alone is one too.
        comma_is_decimal = last_point != text.npos ? last_comma > last_point : text.find(',') == last_comma;
    }
    std::erase(text, comma_is_decimal ? '.' : ',');
    std::ranges::replace(text, ',', '.');
    return text;
}

}  // namespace tavro
