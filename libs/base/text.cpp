/*
 * Helpers for UTF-8 text and for numbers written as text. The functions that care about characters
 * walk through the text with next_char, which moves on even over invalid bytes, so their loops
 * end. Case mapping and normalization go to ICU, while the functions with `ascii` in their names
 * change only A to Z and leave other bytes alone. Functions that return a string_view point into
 * the caller's text, which must outlive the result. The number parsers accept a text only as a
 * whole.
 */
#include "base/text.h"

#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <cstring>

namespace tavro {

namespace {

constexpr std::string_view kReplacement = "\xEF\xBF\xBD";

// The character that starts at `at`, which moves behind it; negative for an invalid sequence.
UChar32 next_char(std::string_view text, std::size_t& at) {
    const auto* data = reinterpret_cast<const std::uint8_t*>(text.data());
    auto index = static_cast<std::int64_t>(at);
    UChar32 c;
    // `at` must lie before the end of the text. An invalid sequence still moves the index by at
    // least one byte.
    U8_NEXT(data, index, static_cast<std::int64_t>(text.size()), c);
    at = static_cast<std::size_t>(index);
    return c;
}

void append_char(std::string& text, UChar32 c) {
    std::array<char, U8_MAX_LENGTH> bytes;
    std::size_t size = 0;
    // The macro checks nothing, so `c` must be a valid code point, as those from from_windows_1252
    // are.
    U8_APPEND_UNSAFE(bytes.data(), size, c);
    text.append(bytes.data(), size);
}

// The five bytes that it leaves free are the control characters of Latin-1.
UChar32 from_windows_1252(std::uint8_t byte) {
    static constexpr std::array<UChar32, 32> kBelowA0 = {
        0x20AC, 0x81,   0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
        0x2039, 0x0152, 0x8D,   0x017D, 0x8F,   0x90,   0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
        0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x9D,   0x017E, 0x0178};
    // Outside 0x80 to 0x9F the byte is the code point itself: 0xE9 stays U+00E9, while 0x80
    // becomes U+20AC.
    return byte >= 0x80 && byte < 0xA0 ? kBelowA0[byte - 0x80] : byte;
}

// A file of a million rows asks for each end of each cell, so that ASCII is told without ICU.
bool is_space(UChar32 c) { return c < 0x80 ? c == ' ' || (c >= '\t' && c <= '\r') : u_isUWhiteSpace(c); }

// The Alphabetic property holds the vowel signs of Indic scripts too, which are no letters by their category.
bool is_letter_or_digit(UChar32 c) {
    // The negative value for an invalid sequence is ruled out first. The number mask takes in more
    // than decimal digits, such as Roman numerals and fractions.
    return c >= 0 && (u_hasBinaryProperty(c, UCHAR_ALPHABETIC) || (U_GET_GC_MASK(c) & U_GC_N_MASK) != 0);
}

using CaseMapping = void (*)(const char*, std::uint32_t, icu::StringPiece, icu::ByteSink&, icu::Edits*, UErrorCode&);

std::string map_case(std::string_view text, CaseMapping mapping) {
    std::string mapped;
    icu::StringByteSink<std::string> sink(&mapped, static_cast<std::int32_t>(text.size()));
    UErrorCode status = U_ZERO_ERROR;
    // The root locale: no language's own rules.
    mapping("", 0, icu::StringPiece(text.data(), static_cast<std::int32_t>(text.size())), sink, nullptr, status);
    return mapped;
}

std::string normalize(const icu::Normalizer2& normalizer, std::string_view text) {
    UErrorCode status = U_ZERO_ERROR;
    std::string result;
    icu::StringByteSink<std::string> sink(&result);
    normalizer.normalizeUTF8(0, icu::StringPiece(text.data(), static_cast<std::int32_t>(text.size())), sink, nullptr,
                             status);
    return result;
}

// std::from_chars takes no "+", and for doubles it takes "inf" and "nan".
template <typename Number>
std::optional<Number> parse_whole_text(std::string_view text) {
    if (text.starts_with('+')) {
        text.remove_prefix(1);
        // Without this "+-5" would be read as -5, since from_chars accepts the minus that is left.
        if (text.starts_with('-')) return std::nullopt;
    }
    const auto* end = text.data() + text.size();
    Number number;
    const auto [rest, error] = std::from_chars(text.data(), end, number);
    // Text left over, as in "12a", makes the whole invalid, and so does an empty text or a value
    // out of range.
    if (error != std::errc() || rest != end) return std::nullopt;
    return number;
}

}  // namespace

std::string_view trim(std::string_view text) {
    std::size_t start = 0;
    // `start` follows `at` only after a space, so it stops at the first character that is none.
    for (std::size_t at = 0; start < text.size() && is_space(next_char(text, at)); start = at) {
    }
    std::size_t end = text.size();
    while (end > start) {
        std::size_t last = end - 1;
        while (last > start && (static_cast<std::uint8_t>(text[last]) & 0xC0) == 0x80) --last;
        // Decoding starts at the byte found by stepping back over continuation bytes and has to
        // end exactly at `end`. A space followed by a stray continuation byte is therefore kept,
        // because the space covers only the first of the two bytes.
        std::size_t at = last;
        if (!is_space(next_char(text.substr(0, end), at)) || at != end) break;
        end = last;
    }
    return text.substr(start, end - start);
}

bool is_blank(std::string_view text) { return trim(text).empty(); }

std::string fold_space(std::string_view text) {
    std::string folded;
    bool space = false;
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t start = at;
        if (is_space(next_char(text, at))) {
            space = true;
            continue;
        }
        // A gap is written only when a further character follows, so spaces at both ends vanish: "
        // a \t b " becomes "a b".
        if (space && !folded.empty()) folded += ' ';
        space = false;
        folded += text.substr(start, at - start);
    }
    return folded;
}

std::string remove_space(std::string_view text) {
    std::string kept;
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t start = at;
        if (!is_space(next_char(text, at))) kept += text.substr(start, at - start);
    }
    return kept;
}

std::string_view first_word(std::string_view text) {
    // After trimming, the text is empty or starts with a word, so the first space found is the end
    // of that word.
    text = trim(text);
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t start = at;
        if (is_space(next_char(text, at))) return text.substr(0, start);
    }
    return text;
}

std::string replace_symbols(std::string_view text, std::string_view replacement, std::string_view kept) {
    std::string replaced;
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t start = at;
        // `kept` is searched for the first byte only, so it should hold ASCII characters. Each
        // symbol gets its own replacement: "a, b" with "-" becomes "a--b".
        const bool stays = is_letter_or_digit(next_char(text, at)) || kept.find(text[start]) != kept.npos;
        replaced += stays ? text.substr(start, at - start) : replacement;
    }
    return replaced;
}

// The length in bytes may change with the case, in upper too, where "ß" becomes "SS".
std::string lower(std::string_view text) { return map_case(text, icu::CaseMap::utf8ToLower); }

std::string upper(std::string_view text) { return map_case(text, icu::CaseMap::utf8ToUpper); }

std::string ascii_lower(std::string_view text) {
    std::string lowered(text);
    for (char& c : lowered)
        if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
    return lowered;
}

bool ascii_iequals(std::string_view a, std::string_view b) {
    return a.size() == b.size() && ascii_lower(a) == ascii_lower(b);
}

bool AsciiCaseLess::operator()(std::string_view a, std::string_view b) const {
    // Compares as unsigned bytes, so that bytes beyond ASCII sort after it whether or not char is
    // signed. Folding each byte on the way spares two copies of the texts.
    const auto folded = [](char c) { return static_cast<std::uint8_t>(c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c); };
    return std::ranges::lexicographical_compare(a, b, {}, folded, folded);
}

// Counts code points, not what a reader sees as one character: a letter and its separate accent
// are two. An invalid sequence counts as one.
std::size_t char_count(std::string_view text) {
    std::size_t count = 0;
    for (std::size_t at = 0; at < text.size(); ++count) next_char(text, at);
    return count;
}

std::string_view first_chars(std::string_view text, std::size_t count) {
    std::size_t at = 0;
    while (at < text.size() && count-- > 0) next_char(text, at);
    // `at` stands between two characters here, so none is cut in half.
    return text.substr(0, at);
}

// The ellipsis comes on top of `count`: "abcdef" with 3 gives "abc…", four characters.
std::string abridged(std::string_view text, std::size_t count) {
    const auto start = first_chars(text, count);
    return std::string(start) + (start.size() < text.size() ? "…" : "");
}

bool valid_utf8(std::string_view text) {
    constexpr std::uint64_t kBeyondAscii = 0x8080808080808080;
    for (std::size_t at = 0; at < text.size();) {
        std::uint64_t eight = 0;
        // Eight bytes are looked at together as long as so many are left. Near the end the mask
        // itself stands in for them, which sends the last bytes through next_char one character at
        // a time.
        if (at + sizeof(eight) <= text.size())
            std::memcpy(&eight, text.data() + at, sizeof(eight));
        else
            eight = kBeyondAscii;
        // No high bit is set, so all eight bytes are ASCII and need no decoding.
        if ((eight & kBeyondAscii) == 0)
            at += sizeof(eight);
        else if (next_char(text, at) < 0)
            return false;
    }
    return true;
}

std::string clean_utf8(std::string_view text) {
    std::string cleaned;
    cleaned.reserve(text.size());
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t start = at;
        // One replacement character stands for the whole invalid sequence that next_char passed
        // over, not for each of its bytes.
        if (next_char(text, at) < 0) {
            cleaned += kReplacement;
        } else {
            cleaned += text.substr(start, at - start);
        }
    }
    return cleaned;
}

std::string text_of_bytes(std::string bytes) {
    // Valid UTF-8 is returned as it is. Otherwise only the bytes that do not decode are read as
    // Windows-1252, so a text that mixes both keeps its valid characters.
    if (valid_utf8(bytes)) return bytes;
    std::string text;
    text.reserve(bytes.size() + bytes.size() / 8);
    for (std::size_t at = 0; at < bytes.size();) {
        const std::size_t start = at;
        if (next_char(bytes, at) < 0) {
            // next_char may have passed over several bytes, but only the first is converted; the
            // next one gets its own chance to start a character.
            at = start + 1;
            append_char(text, from_windows_1252(static_cast<std::uint8_t>(bytes[start])));
        } else {
            text.append(bytes, start, at - start);
        }
    }
    return text;
}

namespace {

// Unicode takes these apart no further, and yet people write them as what stands beside them.
struct PlainForm {
    char32_t character;
    std::string_view plain;
};

constexpr std::array kPlainForms = {
    PlainForm{U'ß', "ss"}, PlainForm{U'ẞ', "SS"}, PlainForm{U'æ', "ae"}, PlainForm{U'Æ', "AE"}, PlainForm{U'œ', "oe"},
    PlainForm{U'Œ', "OE"}, PlainForm{U'ø', "o"},  PlainForm{U'Ø', "O"},  PlainForm{U'ł', "l"},  PlainForm{U'Ł', "L"},
    PlainForm{U'đ', "d"},  PlainForm{U'Đ', "D"},  PlainForm{U'ð', "d"},  PlainForm{U'Ð', "D"},  PlainForm{U'þ', "th"},
    PlainForm{U'Þ', "TH"}, PlainForm{U'ħ', "h"},  PlainForm{U'Ħ', "H"},  PlainForm{U'ı', "i"},  PlainForm{U'‘', "'"},
    PlainForm{U'’', "'"},  PlainForm{U'ʼ', "'"},  PlainForm{U'‐', "-"},  PlainForm{U'–', "-"},  PlainForm{U'—', "-"},
};

// Empty for any other character.
std::string_view plain_form(UChar32 c) {
    // Goes through the whole list, which is why plain_letters asks only for characters beyond
    // ASCII.
    const auto* form = std::ranges::find(kPlainForms, static_cast<char32_t>(c), &PlainForm::character);
    return form == kPlainForms.end() ? std::string_view() : form->plain;
}

}  // namespace

std::string plain_letters(std::string_view text) {
    UErrorCode status = U_ZERO_ERROR;
    // Decomposition puts accents behind their letters as characters of their own, so that "é"
    // arrives as "e" and a mark.
    const std::string parts = normalize(*icu::Normalizer2::getNFKDInstance(status), text);
    std::string kept;
    bool accented = false;
    for (std::size_t at = 0; at < parts.size();) {
        const std::size_t start = at;
        const auto c = next_char(parts, at);
        if (const auto plain = c > 0x7F ? plain_form(c) : ""; !plain.empty()) {
            kept += plain;
            // Marks after a replaced character are dropped too, so "ǿ" becomes "o".
            accented = false;
            continue;
        }
        const bool is_accent = (U_GET_GC_MASK(c) & U_GC_M_MASK) != 0;
        // A mark leaves the flag as its base letter set it. After "e" it is false and the mark
        // goes; after a Cyrillic "и" it is true and the mark stays, so "й" survives. Other symbols
        // beyond ASCII, such as "€", are dropped.
        if (!is_accent) accented = c > 0x7F && is_letter_or_digit(c);
        if (accented || is_space(c) || (c >= 0 && c <= 0x7F)) kept.append(parts, start, at - start);
    }
    // Puts the letters that kept their marks together again.
    return normalize(*icu::Normalizer2::getNFCInstance(status), kept);
}

// Gives at least one part: an empty text yields one empty string, and "a,,b" yields three parts
// with an empty one in the middle.
std::vector<std::string> split(std::string_view text, char separator) {
    std::vector<std::string> parts;
    while (true) {
        const auto end = text.find(separator);
        parts.emplace_back(text.substr(0, end));
        if (end == text.npos) return parts;
        text.remove_prefix(end + 1);
    }
}

bool contains(const std::vector<std::string>& texts, std::string_view text) {
    return std::ranges::find(texts, text) != texts.end();
}

std::string join(const std::vector<std::string>& parts, std::string_view separator) {
    std::string joined;
    for (const auto& part : parts) {
        // Compares addresses, not contents, because a later part may equal the first.
        if (&part != &parts.front()) joined += separator;
        joined += part;
    }
    return joined;
}

// `from` must not be empty: it would be found at position 0 again and again, and the loop would
// not end. Inserted text is not searched, so "a" can be replaced with "aa".
std::string replace_all(std::string_view text, std::string_view from, std::string_view to) {
    std::string replaced;
    while (true) {
        const auto found = text.find(from);
        replaced += text.substr(0, found);
        if (found == text.npos) return replaced;
        replaced += to;
        text.remove_prefix(found + from.size());
    }
}

std::string html_escape(std::string_view text) {
    // The ampersand has to come first, or the ones from the other replacements would be escaped
    // again: "<" would end as "&amp;lt;".
    const auto escaped = replace_all(replace_all(text, "&", "&amp;"), "<", "&lt;");
    return replace_all(replace_all(escaped, ">", "&gt;"), "\"", "&quot;");
}

std::string number_text(double value) {
    // The longest double has 309 digits before the point or 1,075 behind it.
    std::array<char, 1100> buffer;
    // Without a precision this writes as few digits as read back as the same value, and never an
    // exponent: 5 gives "5" and 1e-7 gives "0.0000001".
    const auto end = std::to_chars(buffer.data(), buffer.data() + buffer.size(), value, std::chars_format::fixed).ptr;
    return {buffer.data(), end};
}

std::optional<double> parse_number(std::string_view text) {
    const auto number = parse_whole_text<double>(text);
    // from_chars reads "inf" and "nan" as numbers, so they are turned away here.
    return number && std::isfinite(*number) ? number : std::nullopt;
}

std::string significant_digits(std::string_view number) {
    std::string digits;
    for (const char c : number.substr(0, number.find_first_of("eE")))
        if (c >= (digits.empty() ? '1' : '0') && c <= '9') digits += c;
    // For a zero nothing was collected; npos + 1 is 0 then, and the result stays empty.
    return digits.erase(digits.find_last_not_of('0') + 1);
}

// Tells whether the digits of the text survive a trip through the nearest double when written with
// equal precision. "0.1" does, although no double equals it exactly; "9007199254740993" comes back
// ending in 2 and does not.
bool double_holds(std::string_view number) {
    // No double has more digits.
    std::array<char, 800> written;
    const auto nearest = parse_number(number);
    const auto digits = significant_digits(number);
    if (!nearest || digits.size() > 767) return false;
    // A normal double keeps any 15 decimal digits, so the costly comparison is skipped. Subnormal
    // numbers have fewer bits and must go through it.
    if (digits.size() <= 15 && std::isnormal(*nearest)) return true;
    const auto end = std::to_chars(written.data(), written.data() + written.size(), *nearest,
                                   std::chars_format::scientific, std::max(0, static_cast<int>(digits.size()) - 1))
                         .ptr;
    return significant_digits({written.data(), end}) == digits;
}

// A fraction such as "1.0" is refused, as is a value beyond 64 bits.
std::optional<std::int64_t> parse_integer(std::string_view text) { return parse_whole_text<std::int64_t>(text); }

}  // namespace tavro
