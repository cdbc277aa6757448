#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tavro {

// Of tables, columns and the like.
using Names = std::vector<std::string>;

// White space is the Unicode White_Space set throughout. Texts are UTF-8; invalid bytes are never white space.
std::string_view trim(std::string_view text);
bool is_blank(std::string_view text);
// Runs of white space become one blank, none at the ends.
std::string fold_space(std::string_view text);
std::string remove_space(std::string_view text);
// Empty for a blank text.
std::string_view first_word(std::string_view text);
// Letters and digits of every script stay, and so do the ASCII characters in `kept`; each other character is replaced.
std::string replace_symbols(std::string_view text, std::string_view replacement, std::string_view kept = {});

// Full Unicode case mappings.
std::string lower(std::string_view text);
std::string upper(std::string_view text);
std::string ascii_lower(std::string_view text);
bool ascii_iequals(std::string_view a, std::string_view b);

// Orders the keys of a map as SQL compares names: without ASCII case.
struct AsciiCaseLess {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
};

// Characters are Unicode scalar values, not bytes.
std::size_t char_count(std::string_view text);
std::string_view first_chars(std::string_view text, std::size_t count);
// The first characters, followed by "…" when there are more.
std::string abridged(std::string_view text, std::size_t count);

bool valid_utf8(std::string_view text);
// Each invalid sequence becomes U+FFFD.
std::string clean_utf8(std::string_view text);
// Bytes that nobody told the encoding of, as UTF-8. What is not UTF-8 among them is read as Windows-1252, of which
// Latin-1 is a part.
std::string text_of_bytes(std::string bytes);
// Letters, digits and white space of every script, and the other ASCII characters. What has a plain Latin form becomes
// it; the accents of other scripts stay, since there they make another letter.
std::string plain_letters(std::string_view text);

std::vector<std::string> split(std::string_view text, char separator);
bool contains(const std::vector<std::string>& texts, std::string_view text);
std::string join(const std::vector<std::string>& parts, std::string_view separator);
std::string replace_all(std::string_view text, std::string_view from, std::string_view to);
// For text in a page, and for the values of its attributes in double quotes.
std::string html_escape(std::string_view text);

// The shortest decimal text that reads back as the same number: never an exponent, no fraction when it is whole.
std::string number_text(double value);
// Absent unless the whole text is a decimal number with an optional sign, fraction and exponent, and a finite double
// holds it. Not for "inf", "nan", hexadecimal, blanks or a decimal comma.
std::optional<double> parse_number(std::string_view text);
// The digits of a number that `parse_number` takes, without sign, mark, exponent and the zeros at both ends.
std::string significant_digits(std::string_view number);
// Whether the double next to such a number gives it back when it is written with as many digits. So does the one of
// 5.0999999999999996, which is 5.1, and not that of 123456789012345678.9.
bool double_holds(std::string_view number);
// Absent unless the whole text is an optional sign and digits, and 64 bits hold the number.
std::optional<std::int64_t> parse_integer(std::string_view text);

}  // namespace tavro
