#include "base/numbers.h"

#include <unicode/uchar.h>
#include <unicode/ucurr.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <array>
#include <cstdint>

#include "base/ascii.h"
#include "base/text.h"

namespace tavro {

namespace {

bool all_digits(std::string_view text) { return std::ranges::all_of(text, is_digit); }

// One blank for any white space, and the usual signs for their typographic forms.
std::string with_ascii_marks(std::string_view text) {
    if (text.find_first_not_of("0123456789.,'+-eE") == text.npos) return std::string(text);
    return replace_all(replace_all(fold_space(text), "\u2212", "-"), "\u2019", "'");
}

// The digits before the decimal mark, without the marks between their groups.
std::optional<std::string> ungrouped(std::string_view digits, char decimal_mark) {
    const auto first_group = digits.find_first_not_of("0123456789");
    if (first_group == digits.npos) return std::string(digits);
    const char mark = digits[first_group];
    const bool groups = mark == ' ' || mark == '\'' || mark == (decimal_mark == ',' ? '.' : ',');
    if (!groups || first_group == 0 || first_group > 3 || digits[0] == '0') return std::nullopt;
    std::string joined(digits.substr(0, first_group));
    for (digits.remove_prefix(first_group); !digits.empty(); digits.remove_prefix(4)) {
        if (digits.size() < 4 || digits[0] != mark || !all_digits(digits.substr(1, 3))) return std::nullopt;
        joined += digits.substr(1, 3);
    }
    return joined;
}

// Accountants write a negative number in parentheses, or with the sign behind it. What remains is the number alone.
bool take_accounting_minus(std::string_view& number) {
    if (number.starts_with('(') && number.ends_with(')')) {
        number = trim(number.substr(1, number.size() - 2));
        return true;
    }
    if (!number.ends_with('-')) return false;
    number = trim(number.substr(0, number.size() - 1));
    return true;
}

bool is_exponent(std::string_view text) {
    text.remove_prefix(1);
    if (text.starts_with('-') || text.starts_with('+')) text.remove_prefix(1);
    return !text.empty() && all_digits(text);
}

// A percent sign, or a currency by its sign or by its code, such as EUR.
bool is_unit(std::string_view word) {
    if (word.size() == 3 && std::ranges::all_of(word, [](char c) { return c >= 'A' && c <= 'Z'; })) {
        const std::array<UChar, 4> code = {UChar(word[0]), UChar(word[1]), UChar(word[2]), 0};
        UErrorCode status = U_ZERO_ERROR;
        return ucurr_isAvailable(code.data(), U_DATE_MIN, U_DATE_MAX, &status) != 0;
    }
    UChar32 sign;
    U8_GET(reinterpret_cast<const std::uint8_t*>(word.data()), 0, 0, static_cast<std::int64_t>(word.size()), sign);
    return sign == '%' || (sign >= 0 && u_charType(sign) == U_CURRENCY_SYMBOL);
}

std::string without_units(std::string_view part) {
    std::string kept;
    while (!part.empty()) {
        const auto letters = static_cast<std::size_t>(std::ranges::find_if_not(part, is_alpha) - part.begin());
        const auto word = letters > 0 ? part.substr(0, letters) : first_chars(part, 1);
        if (!is_unit(word)) kept += word;
        part.remove_prefix(word.size());
    }
    return kept;
}

}  // namespace

std::optional<std::string> plain_number(std::string_view text, char decimal_mark) {
    if (!text.empty() && all_digits(text)) return std::string(text);
    const auto written = with_ascii_marks(text);
    std::string_view rest = written;
    std::string number;
    if (take_accounting_minus(rest)) {
        number = "-";
    } else if (rest.starts_with('-') || rest.starts_with('+')) {
        if (rest[0] == '-') number = "-";
        rest.remove_prefix(rest.substr(1).starts_with(' ') ? 2 : 1);
    }
    const auto exponent = rest.substr(std::min(rest.find_first_of("eE"), rest.size()));
    rest.remove_suffix(exponent.size());
    const auto fraction = rest.substr(std::min(rest.find(decimal_mark), rest.size()));
    rest.remove_suffix(fraction.size());

    const auto digits = ungrouped(rest, decimal_mark);
    if (!digits || (digits->empty() && fraction.size() < 2)) return std::nullopt;
    if (!fraction.empty() && !all_digits(fraction.substr(1))) return std::nullopt;
    if (!exponent.empty() && (digits->size() != rest.size() || !is_exponent(exponent))) return std::nullopt;
    number += *digits;
    if (!fraction.empty()) number.append(".").append(fraction.substr(1));
    return number.append(exponent);
}

std::optional<double> read_lone_number(std::string_view text) {
    return parse_number(plain_number(trim(text), text.find(',') == text.npos ? '.' : ',').value_or(""));
}

std::string without_unit(std::string_view text) {
    constexpr std::string_view kDigits = "0123456789";
    const auto first = text.find_first_of(kDigits), last = text.find_last_of(kDigits);
    if (first == text.npos) return std::string(text);
    return without_units(text.substr(0, first))
        .append(text.substr(first, last + 1 - first))
        .append(without_units(text.substr(last + 1)));
}

NumberFormat::NumberFormat(std::string_view decimal_mark)
    : given_(decimal_mark == "," || decimal_mark == "."), comma_(decimal_mark == ","), point_(decimal_mark == ".") {}

bool NumberFormat::learn(std::string_view text, bool whole) {
    const auto with_comma = plain_number(text, ','), with_point = plain_number(text, '.');
    const bool unclear = with_comma && with_point && *with_comma != *with_point;
    if (given_) return comma_ ? with_comma.has_value() : with_point.has_value();
    comma_ |= with_comma && !with_point;
    point_ |= (with_point && !with_comma) || (unclear && whole && text.find(',') != text.npos);
    return with_comma || with_point;
}

void NumberFormat::learn(const NumberFormat& other) {
    if (given_) return;
    comma_ |= other.comma_;
    point_ |= other.point_;
}

NumberFormat::Reading NumberFormat::read(std::string_view text) const {
    if (given_) return {plain_number(text, comma_ ? ',' : '.')};
    auto with_comma = plain_number(text, ','), with_point = plain_number(text, '.');
    if (!with_comma) return {std::move(with_point)};
    if (!with_point || *with_comma == *with_point) return {std::move(with_comma)};
    if (comma_ == point_) return {.number = std::nullopt, .unclear = true};
    return {comma_ ? std::move(with_comma) : std::move(with_point)};
}

std::string_view NumberFormat::decimal_mark() const {
    if (comma_ == point_) return {};
    return comma_ ? "," : ".";
}

}  // namespace tavro
