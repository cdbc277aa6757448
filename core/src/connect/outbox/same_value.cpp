#include "outbox/same_value.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <ranges>
#include <string>

#include "base/text.h"
#include "base/time.h"

namespace tavro {

namespace {

std::optional<Json> number_of(const Json& value) {
    auto number = value.is_string() ? parse_json(value.text()).value_or(nullptr) : value;
    return number.is_number() ? std::optional(std::move(number)) : std::nullopt;
}

std::optional<bool> flag_of(const Json& value) {
    if (value.is_boolean()) return value.get<bool>();
    const auto text = bare_text(value);
    if (text == "1" || ascii_iequals(text, "true")) return true;
    if (text == "0" || ascii_iequals(text, "false")) return false;
    return std::nullopt;
}

// The smallest step of time that the text tells apart, which is a second or a fraction of one.
Moment::duration precision_of(std::string_view moment) {
    Moment::duration step = std::chrono::seconds(1);
    const auto point = moment.find('.');
    if (point == moment.npos) return step;
    moment.remove_prefix(point + 1);
    const auto digits = moment.substr(0, moment.find_first_not_of("0123456789"));
    for (auto i = digits.find_last_not_of('0') + 1; i > 0 && step.count() > 1; --i) step /= 10;
    return step;
}

bool is_same_moment(std::string_view a, std::string_view b) {
    const auto moment_a = parse_moment(a), moment_b = parse_moment(b);
    if (!moment_a || !moment_b) return false;
    if (moment_a == moment_b) return true;
    const auto names_a_time = [](std::string_view text) { return text.find(':') != text.npos; };
    if (!names_a_time(a) || !names_a_time(b)) return false;
    const auto precision_a = precision_of(a), precision_b = precision_of(b);
    const auto distance = *moment_a < *moment_b ? *moment_b - *moment_a : *moment_a - *moment_b;
    return precision_a != precision_b && distance < std::max(precision_a, precision_b);
}

// Also the value that a text of JSON holds.
std::optional<Json> structure_of(const Json& value) {
    if (value.is_structured()) return value;
    if (!value.is_string() || !(value.text().starts_with('{') || value.text().starts_with('['))) return std::nullopt;
    return parse_json(value.text());
}

bool is_same_structure(const Json& a, const Json& b) {
    if (a.is_array() && b.is_array()) return std::ranges::equal(a, b, is_same_value);
    if (!a.is_object() || !b.is_object() || a.size() != b.size()) return false;
    return std::ranges::all_of(a.items(), [&](const auto& member) {
        return b.contains(member.key()) && is_same_value(member.value(), b[member.key()]);
    });
}

std::string with_plain_space(std::string_view text) {
    std::string plain;
    for (const auto& line : split(replace_all(replace_all(text, "\r\n", "\n"), "\r", "\n"), '\n'))
        plain += fold_space(line) + '\n';
    return std::string(trim(plain));
}

bool is_empty(const Json& value) { return value.is_null() || (value.is_string() && is_blank(value.text())); }

}  // namespace

bool is_same_number(const Json& a, const Json& b) {
    const auto number = number_of(a);
    return number && number == number_of(b);
}

bool is_same_value(const Json& a, const Json& b) {
    if (is_empty(a) || is_empty(b)) return is_empty(a) && is_empty(b);
    if (a.is_boolean() || b.is_boolean()) return flag_of(a) && flag_of(a) == flag_of(b);
    if (a.is_number() || b.is_number()) return is_same_number(a, b);
    if (const auto structure_a = structure_of(a), structure_b = structure_of(b); structure_a && structure_b)
        return is_same_structure(*structure_a, *structure_b);
    if (!a.is_string() || !b.is_string()) return false;
    return a == b || is_same_moment(a.text(), b.text()) || with_plain_space(a.text()) == with_plain_space(b.text());
}

}  // namespace tavro
