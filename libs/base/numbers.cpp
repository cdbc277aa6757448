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
    auto plain = fold_space(text);
    if (std::ranges::all_of(plain, [](char c) { return static_cast<unsigned char>(c) < 0x80; })) return plain;
    for (const char* dash : {"\u2212", "\u2013", "\u2014"}) plain = replace_all(plain, dash, "-");
    return replace_all(plain, "\u2019", "'");
}

// "1,23,456": above the last three digits, India groups them in twos.
bool has_indian_groups(std::string_view digits) {
    if (digits.size() < 8 || digits.size() % 3 == 1) return false;
    for (std::size_t i = 0; i < digits.size(); ++i) {
        const auto behind = digits.size() - i;  // with this character
        const bool mark = behind == 4 || (behind > 4 && behind % 3 == 1);
        if (mark ? digits[i] != ',' : !is_digit(digits[i])) return false;
    }
    return true;
}

// The digits before the decimal mark, without the marks between their groups.
std::optional<std::string> ungrouped(std::string_view digits, char decimal_mark) {
    const auto first_group = digits.find_first_not_of("0123456789");
    if (first_group == digits.npos) return std::string(digits);
    const char mark = digits[first_group];
    const bool groups = mark == ' ' || mark == '\'' || mark == (decimal_mark == ',' ? '.' : ',');
    if (!groups || first_group == 0 || first_group > 3 || digits[0] == '0') return std::nullopt;
    if (mark == ',' && has_indian_groups(digits)) return replace_all(digits, ",", "");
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

// "12,-" and "12.--" stand for a number without cents.
std::string_view without_dash_for_cents(std::string_view number, char decimal_mark) {
    const auto mark = number.find_last_not_of('-');
    if (!number.ends_with('-') || mark == number.npos || number.size() - mark > 3) return number;
    if (number[mark] != '.' && number[mark] != ',') return number;
    const auto whole = number.substr(0, mark);
    return number[mark] == decimal_mark || whole.find_first_of(".,") == whole.npos ? whole : number;
}

bool is_exponent(std::string_view text) {
    text.remove_prefix(1);
    if (text.starts_with('-') || text.starts_with('+')) text.remove_prefix(1);
    return !text.empty() && all_digits(text);
}

struct Currency {
    std::string_view sign, code;
};

// The signs that are letters, and those that stand for one currency.
constexpr std::array<Currency, 42> kCurrencies = {{
    {"%", "%"},
    {"\u20AC", "EUR"},
    {"Euro", "EUR"},
    {"\u00A3", "GBP"},
    {"US$", "USD"},
    {"R$", "BRL"},
    {"C$", "CAD"},
    {"CA$", "CAD"},
    {"A$", "AUD"},
    {"AU$", "AUD"},
    {"NZ$", "NZD"},
    {"HK$", "HKD"},
    {"S$", "SGD"},
    {"NT$", "TWD"},
    {"MX$", "MXN"},
    {"\u20B9", "INR"},
    {"Rs", "Rs"},
    {"kr", "kr"},
    {"Kr", "kr"},
    {"K\u010D", "CZK"},
    {"z\u0142", "PLN"},
    {"Ft", "HUF"},
    {"Fr", "CHF"},
    {"SFr", "CHF"},
    {"lei", "RON"},
    {"\u043B\u0432", "BGN"},
    {"kn", "HRK"},
    {"din", "RSD"},
    {"TL", "TRY"},
    {"\u20BA", "TRY"},
    {"\u20BD", "RUB"},
    {"\u0440\u0443\u0431", "RUB"},
    {"\u0440", "RUB"},
    {"\u20B4", "UAH"},
    {"\u0433\u0440\u043D", "UAH"},
    {"RM", "MYR"},
    {"Rp", "IDR"},
    {"\u20AA", "ILS"},
    // Japanese encodings have the yen sign in place of the backslash.
    {"\\", "\u00A5"},
    {"\u5186", "\u00A5"},
    {"\u5143", "\u00A5"},
    {"\uC6D0", "\u20A9"},
}};

// The code of the currency, or its sign where several have it; empty for any other word.
std::string unit_named(std::string_view word) {
    const auto known = std::ranges::find(kCurrencies, word, &Currency::sign);
    if (known != kCurrencies.end()) return std::string(known->code);
    if (word.size() == 3 && std::ranges::all_of(word, [](char c) { return c >= 'A' && c <= 'Z'; })) {
        const std::array<UChar, 4> code = {UChar(word[0]), UChar(word[1]), UChar(word[2]), 0};
        UErrorCode status = U_ZERO_ERROR;
        return ucurr_isAvailable(code.data(), U_DATE_MIN, U_DATE_MAX, &status) ? std::string(word) : "";
    }
    if (word != first_chars(word, 1)) return {};
    UChar32 sign;
    U8_GET(reinterpret_cast<const std::uint8_t*>(word.data()), 0, 0, static_cast<std::int64_t>(word.size()), sign);
    return sign >= 0 && u_charType(sign) == U_CURRENCY_SYMBOL ? std::string(word) : "";
}

// "Rs." ends with a point of its own, while that of "$.50" belongs to the number.
bool ends_as_abbreviation(std::string_view word) {
    if (!word.ends_with('.')) return false;
    word.remove_suffix(1);
    auto end = static_cast<std::int32_t>(word.size());
    UChar32 last = 0;
    if (end > 0) U8_PREV(reinterpret_cast<const std::uint8_t*>(word.data()), 0, end, last);
    return u_isalpha(last) && std::ranges::find(kCurrencies, word, &Currency::sign) != kCurrencies.end();
}

// Takes one mark, or all before the next one. In "USD$" the code is a word of its own.
std::string_view take_word(std::string_view& part) {
    constexpr std::size_t kCode = 3;
    auto size = std::max<std::size_t>(std::min(part.find_first_of("+-()', "), part.size()), 1);
    if (part[0] == '.') size = 1;
    if (size > 1 && part[size - 1] == '.' && !ends_as_abbreviation(part.substr(0, size))) --size;
    const bool has_sign = size == kCode + 1 && part[kCode] == '$';
    const auto word = part.substr(0, has_sign ? kCode : size);
    part.remove_prefix(word.size());
    return word;
}

// Adds the marks of what stands before or behind the digits to the number. False when a word there is no unit.
bool take_unit(std::string_view part, Amount& amount) {
    while (!part.empty()) {
        const auto word = take_word(part);
        if (word == " ") continue;
        if (word.find_first_not_of("+-()',.") == word.npos) {
            amount.number += word;
            continue;
        }
        const auto unit = unit_named(word.ends_with('.') ? word.substr(0, word.size() - 1) : word);
        if (unit.empty()) return false;
        // "$12.50 USD" names one currency twice.
        if (amount.unit.empty() || amount.unit == "$") {
            amount.unit = unit;
        } else if (unit != "$" && unit != amount.unit) {
            return false;
        }
    }
    return true;
}

}  // namespace

std::optional<std::string> plain_number(std::string_view text, char decimal_mark) {
    if (!text.empty() && all_digits(text)) return std::string(text);
    const auto written = with_ascii_marks(text);
    std::string_view rest = without_dash_for_cents(written, decimal_mark);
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

Amount without_unit(std::string_view text) {
    constexpr std::string_view kDigits = "0123456789";
    if (text.find_first_not_of("0123456789.,'+-eE()") == text.npos) return {std::string(text)};
    if (text.find_first_of(kDigits) == text.npos) return {std::string(text)};
    const auto written = with_ascii_marks(text);
    const std::string_view parts = written;
    const auto start = parts.find_first_of(kDigits), end = parts.find_last_of(kDigits) + 1;
    Amount amount;
    if (!take_unit(parts.substr(0, start), amount)) return {std::string(text)};
    amount.number += parts.substr(start, end - start);
    if (!take_unit(parts.substr(end), amount)) return {std::string(text)};
    return amount;
}

bool NumberSigns::learn(std::string_view number) {
    if (!number.empty() && all_digits(number)) return true;
    const auto with_comma = plain_number(number, ','), with_point = plain_number(number, '.');
    comma |= with_comma && !with_point;
    point |= with_point && !with_comma;
    if (with_comma && with_point && *with_comma != *with_point)
        (number.find(',') != number.npos ? open_comma : open_point) = true;
    return with_comma || with_point;
}

void NumberSigns::add(const NumberSigns& others) {
    comma |= others.comma;
    point |= others.point;
    open_comma |= others.open_comma;
    open_point |= others.open_point;
}

NumberSigns NumberSigns::for_others() const {
    if (!decimal_mark()) return *this;
    return {.comma = comma, .point = point};
}

char NumberSigns::decimal_mark() const {
    if (comma == point) return 0;
    return comma ? ',' : '.';
}

NumberFormat::NumberFormat(const NumberSigns& column, std::string_view given, const NumberSigns& file)
    : decided_(column.decimal_mark()), file_(file) {
    if (!decided_ && (given == "," || given == ".")) decided_ = given[0];
}

NumberFormat::Reading NumberFormat::read(std::string_view number, bool whole) const {
    auto with_comma = plain_number(number, ','), with_point = plain_number(number, '.');
    if (!with_comma) return {std::move(with_point)};
    if (!with_point || *with_comma == *with_point) return {std::move(with_comma)};

    const char written = number.find(',') != number.npos ? ',' : '.';
    char mark = decided_ ? decided_ : file_.decimal_mark();
    const bool may_be_fraction = written == ',' ? file_.open_comma : file_.open_point;
    if (!decided_ && mark != written && may_be_fraction && !whole) mark = 0;
    const bool has_point =
        whole ? written == ',' && !file_.comma_is_free.value_or(false) : written == '.' && file_.comma_is_free == false;
    if (!mark && has_point && !file_.comma) mark = '.';
    if (!mark) return {.number = std::nullopt, .unclear = true};
    return {mark == ',' ? std::move(with_comma) : std::move(with_point)};
}

}  // namespace tavro
