#include "base/encodings.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "base/ascii.h"
#include "base/charsets.h"
#include "base/error.h"
#include "base/text.h"

namespace tavro {

namespace {

constexpr std::string_view kUsual = "windows-1252";

bool is_beyond_ascii(char c) { return static_cast<unsigned char>(c) >= 0x80; }

std::string telling_words(std::string_view bytes) {
    constexpr std::size_t kLongestSide = 20;
    const auto in_word = [](char c) { return is_beyond_ascii(c) || is_alnum(c); };
    std::array<bool, 256> seen = {};
    std::vector<std::string> words;
    for (std::size_t at = 0; at < bytes.size(); ++at) {
        if (!is_beyond_ascii(bytes[at]) || seen[static_cast<unsigned char>(bytes[at])]) continue;
        std::size_t start = at, end = at;
        while (start > 0 && at - start < kLongestSide && in_word(bytes[start - 1])) --start;
        while (end < bytes.size() && end - at < kLongestSide && in_word(bytes[end])) ++end;
        for (const char c : bytes.substr(start, end - start)) seen[static_cast<unsigned char>(c)] = true;
        words.push_back(text_in_charset(std::string(bytes.substr(start, end - start)), kUsual));
    }
    return join(words, ", ");
}

// The bytes to which Windows-1252 gives no letter become these.
bool has_control_characters(std::string_view text) {
    constexpr char kLead = '\xC2';
    constexpr unsigned char kEnd = 0xA0;
    for (auto at = text.find(kLead); at != text.npos; at = text.find(kLead, at + 1))
        if (static_cast<unsigned char>(text[at + 1]) < kEnd) return true;
    return false;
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
    const bool is_utf8 = bytes.starts_with("\xEF\xBB\xBF") || (encoding.empty() && valid_utf8(bytes));
    if (is_utf8) return {text_in_charset(std::move(bytes), "utf-8"), "utf-8"};
    const auto told = encoding.empty() && is_charset(earlier) ? earlier : encoding;
    if (!told.empty()) return {text_in_charset(std::move(bytes), told), std::string(told)};
    auto words = telling_words(bytes);
    auto text = text_in_charset(std::move(bytes), kUsual);
    const bool is_open = has_control_characters(text);
    return {std::move(text), "latin-1", std::move(words), is_open};
}

}  // namespace tavro
