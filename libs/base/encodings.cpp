#include "base/encodings.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/ascii.h"
#include "base/charsets.h"
#include "base/error.h"
#include "base/text.h"

namespace tavro {

namespace {

bool is_beyond_ascii(char c) { return static_cast<unsigned char>(c) >= 0x80; }

std::string telling_words(std::string_view text) {
    constexpr std::size_t kMostWords = 128;  // an encoding has no more such letters of one byte
    constexpr std::size_t kLongestSide = 20;
    const auto in_word = [](char c) { return is_beyond_ascii(c) || is_alnum(c); };
    std::set<std::string_view> seen;
    std::vector<std::string> words;
    for (std::size_t at = 0; at < text.size() && words.size() < kMostWords; ++at) {
        if (!is_beyond_ascii(text[at])) continue;
        const auto letter = first_chars(text.substr(at), 1);
        std::size_t start = at, end = at += letter.size() - 1;
        if (!seen.insert(letter).second) continue;
        while (start > 0 && at - start < kLongestSide && in_word(text[start - 1])) --start;
        while (end < text.size() && end - at < kLongestSide && in_word(text[end])) ++end;
        auto word = replace_all(clean_utf8(text.substr(start, end - start)), "\uFFFD", "");
        if (!contains(words, word)) words.push_back(std::move(word));
    }
    return join(words, ", ");
}

// Control characters stand for bytes to which an encoding gives no letter, and U+FFFD for those that cannot follow each
// other.
bool is_damaged(std::string_view text) {
    constexpr char kLead = '\xC2';
    constexpr unsigned char kEnd = 0xA0;
    for (auto at = text.find(kLead); at != text.npos; at = text.find(kLead, at + 1))
        if (static_cast<unsigned char>(text[at + 1]) < kEnd) return true;
    return text.find("\uFFFD") != text.npos;
}

// UTF-16 without a mark shows by its first line end, which has a zero byte before or behind it.
std::string_view encoding_of_line_ends(std::string_view bytes) {
    const auto end = bytes.find_first_of("\r\n");
    if (end == bytes.npos) return {};
    if (end % 2 == 0) return bytes.substr(end + 1).starts_with('\0') ? "utf-16le" : "";
    return bytes[end - 1] == '\0' ? "utf-16be" : "";
}

}  // namespace

DecodedText decode_text(std::string bytes, std::string_view encoding, std::string_view earlier) {
    if (!encoding.empty() && !is_charset(encoding)) {
        throw Error(fmt::format(
            "encoding '{}' unknown: give a usual name, such as windows-1250, iso-8859-2, ibm852 or shift_jis",
            encoding));
    }
    if (bytes.starts_with("\xFF\xFE") || bytes.starts_with("\xFE\xFF"))
        return {text_in_charset(std::move(bytes), "utf-16"), "utf-16"};
    if (encoding.empty()) encoding = encoding_of_line_ends(bytes);
    const bool is_utf8 = bytes.starts_with("\xEF\xBB\xBF") || (encoding.empty() && valid_utf8(bytes));
    if (is_utf8) return {text_in_charset(std::move(bytes), "utf-8"), "utf-8"};
    const auto assumed = is_charset(earlier) ? earlier : "latin-1";
    const std::string name(encoding.empty() ? assumed : encoding);
    auto text = text_in_charset(std::move(bytes), name);
    if (!encoding.empty()) return {std::move(text), name};
    auto words = telling_words(text);
    const bool is_open = is_damaged(text);
    return {std::move(text), name, std::move(words), is_open};
}

}  // namespace tavro
