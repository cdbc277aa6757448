#pragma once

#include <algorithm>
#include <optional>
#include <string_view>

// The classes of ASCII characters. Those of the C library depend on the locale, and are undefined for bytes above 127.
namespace tavro {

constexpr bool is_digit(char c) { return c >= '0' && c <= '9'; }
constexpr bool is_lower(char c) { return c >= 'a' && c <= 'z'; }
constexpr bool is_alpha(char c) { return is_lower(c) || (c >= 'A' && c <= 'Z'); }
constexpr bool is_alnum(char c) { return is_alpha(c) || is_digit(c); }
constexpr bool is_lower_or_digit(char c) { return is_lower(c) || is_digit(c); }

constexpr std::optional<int> hex_digit(char c) {
    if (is_digit(c)) return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return std::nullopt;
}

// Whether the text holds nothing but letters, digits and these marks.
constexpr bool only_alnum_or(std::string_view text, std::string_view marks) {
    return std::ranges::all_of(text, [&](char c) { return is_alnum(c) || marks.find(c) != marks.npos; });
}

// The same, with letters in lower case only.
constexpr bool only_lower_alnum_or(std::string_view text, std::string_view marks) {
    return std::ranges::all_of(text, [&](char c) { return is_lower_or_digit(c) || marks.find(c) != marks.npos; });
}

// A letter in lower case, followed by such letters, digits and "_", up to that length.
constexpr bool is_snake_case(std::string_view name, std::size_t longest) {
    return !name.empty() && name.size() <= longest && is_lower(name[0]) && only_lower_alnum_or(name, "_");
}

}  // namespace tavro
