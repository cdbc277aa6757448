#include "imports/cells.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "base/ascii.h"
#include "base/json.h"
#include "base/text.h"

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

CellRefusal not_a_number(std::string_view cell, std::string_view what, const NumberFormat& format) {
    if (format.read(cell).unclear)
        return refusal(cell, "has a comma or point that may group digits or begin a fraction: give `decimal`");
    if (format.is_given())
        return refusal(cell, fmt::format("is not {} with decimal='{}'", what, format.decimal_mark()));
    return refusal(cell, fmt::format("is not {}", what));
}

Converted real_value(std::string_view cell, const CellFormat& format) {
    if (const auto number = parse_number(format.numbers.read(cell).number.value_or(""))) return *number;
    if (names_no_finite_number(cell)) return nullptr;
    return not_a_number(cell, "a number", format.numbers);
}

Converted integer_value(std::string_view cell, const CellFormat& format) {
    const auto text = format.numbers.read(cell).number.value_or("");
    if (const auto whole = parse_integer(text)) return *whole;
    // "3,0" and "1e3" are whole numbers too.
    const auto number = parse_number(text);
    if (!number || std::trunc(*number) != *number || std::abs(*number) >= kExactIntegers)
        return not_a_number(cell, "an integer", format.numbers);
    return static_cast<std::int64_t>(*number);
}

Converted boolean_value(std::string_view cell, const CellFormat&) {
    static constexpr std::array<std::string_view, 7> kYes = {"1", "o", "y", "oui", "yes", "true", "vrai"};
    static constexpr std::array<std::string_view, 6> kNo = {"0", "n", "no", "non", "faux", "false"};
    const std::string word = lower(cell);
    if (std::ranges::find(kYes, word) != kYes.end()) return std::int64_t{1};
    if (std::ranges::find(kNo, word) != kNo.end()) return std::int64_t{0};
    return refusal(cell, "is not a boolean");
}

Converted date_value(std::string_view cell, const CellFormat& format) {
    auto reading = format.dates.read(cell);
    if (reading.date) return std::move(*reading.date);
    if (reading.unclear)
        return refusal(cell, "may be day first or month first, and its column holds both: write it as yyyy-mm-dd");
    return not_a_date(cell);
}

Converted json_value(std::string_view cell, const CellFormat&) {
    const auto json = parse_json(cell);
    if (!json) return CellRefusal{"not valid JSON"};
    return json_text(*json);
}

struct Conversion {
    std::string_view column_type;
    Converted (*convert)(std::string_view cell, const CellFormat& format);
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

bool holds_numbers(std::string_view type) { return type == "real" || type == "integer"; }

bool holds_dates(std::string_view type) { return type == "date" || type == "datetime"; }

bool CellFormat::learns() const { return holds_numbers(column_type) ? !numbers.is_given() : holds_dates(column_type); }

void CellFormat::learn(std::string_view cell) {
    if (holds_numbers(column_type)) {
        numbers.learn(cell, /*whole=*/column_type == "integer");
    } else {
        dates.learn(cell);
    }
}

Converted convert_import_cell(std::string_view cell, const CellFormat& format) {
    cell = trim(cell);
    if (cell.empty()) return nullptr;
    const auto conversion = std::ranges::find(kConversions, format.column_type, &Conversion::column_type);
    if (conversion == kConversions.end()) return std::string(cell);
    return conversion->convert(cell, format);
}

NumberFormat number_format(const CsvFile& csv, std::string_view decimal_mark) {
    NumberFormat format(decimal_mark);
    if (format.is_given()) return format;
    struct Column {
        NumberFormat numbers = NumberFormat();
        bool has_text = false;
    };
    std::vector<Column> columns(csv.header.size());
    for (std::size_t row = 0; row < csv.row_count(); ++row) {
        for (std::size_t place = 0; place < std::min(csv.width(row), columns.size()); ++place) {
            auto& column = columns[place];
            const auto cell = trim(csv.cell(row, place));
            if (!column.has_text && !cell.empty()) column.has_text = !column.numbers.learn(cell);
        }
    }
    for (const auto& column : columns)
        if (!column.has_text) format.learn(column.numbers);
    return format;
}

CellRefusal not_a_date(std::string_view cell) { return refusal(cell, "is not a date (ISO 8601, or dd/mm/yyyy)"); }

}  // namespace tavro
