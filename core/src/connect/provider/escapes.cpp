#include "provider/escapes.h"

#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include <charconv>
#include <cstdint>
#include <optional>

namespace tavro {

namespace {

constexpr std::string_view kJsonLetters = "\"\\/bfnrt";
constexpr std::string_view kJsonMeanings = "\"\\/\b\f\n\r\t";
constexpr std::pair<std::string_view, char> kNamedEntities[] = {
    {"&amp;", '&'}, {"&lt;", '<'}, {"&gt;", '>'}, {"&quot;", '"'}, {"&apos;", '\''}};
constexpr std::size_t kLongestEntity = 10;

struct Escape {
    std::size_t length;
    std::string meaning;
};

std::optional<std::uint32_t> number_at(std::string_view text, std::size_t start, std::size_t digits, int base) {
    if (text.size() < start + digits) return std::nullopt;
    std::uint32_t number = 0;
    const char* last = text.data() + start + digits;
    const auto [end, error] = std::from_chars(text.data() + start, last, number, base);
    return error == std::errc() && end == last ? std::optional(number) : std::nullopt;
}

std::optional<Escape> character_escape(std::size_t length, std::optional<std::uint32_t> code) {
    if (!code || *code > 0x10ffff) return std::nullopt;
    char bytes[U8_MAX_LENGTH];
    std::size_t size = 0;
    U8_APPEND_UNSAFE(bytes, size, *code);
    return Escape{length, std::string(bytes, size)};
}

// Each of the next three reads the escape with which the text begins.
std::optional<Escape> json_escape(std::string_view text) {
    if (text.size() < 2) return std::nullopt;
    if (const auto letter = kJsonLetters.find(text[1]); letter != text.npos) return Escape{2, {kJsonMeanings[letter]}};
    const auto first = text[1] == 'u' ? number_at(text, 2, 4, 16) : std::nullopt;
    if (first && U16_IS_LEAD(*first) && text.substr(6).starts_with("\\u"))
        if (const auto second = number_at(text, 8, 4, 16); second && U16_IS_TRAIL(*second))
            return character_escape(12, U16_GET_SUPPLEMENTARY(*first, *second));
    return character_escape(6, first);
}

std::optional<Escape> markup_escape(std::string_view text) {
    for (const auto& [entity, meaning] : kNamedEntities)
        if (text.starts_with(entity)) return Escape{entity.size(), {meaning}};
    const auto end = text.substr(0, kLongestEntity).find(';');
    if (!text.starts_with("&#") || end == text.npos) return std::nullopt;
    const bool hex = text[2] == 'x' || text[2] == 'X';
    const std::size_t start = hex ? 3 : 2;
    return character_escape(end + 1, number_at(text, start, end - start, hex ? 16 : 10));
}

std::optional<Escape> percent_escape(std::string_view text) {
    const auto byte = number_at(text, 1, 2, 16);
    return byte ? std::optional(Escape{3, {static_cast<char>(*byte)}}) : std::nullopt;
}

struct Syntax {
    char lead;
    std::optional<Escape> (*read)(std::string_view);
};
// In the order of Escaping.
constexpr Syntax kSyntaxes[] = {{'\\', json_escape}, {'&', markup_escape}, {'%', percent_escape}};

// Calls `visit` with the offset of each escape and the escape, in their order.
void for_each_escape(std::string_view text, Escaping escaping, auto visit) {
    const auto [lead, read] = kSyntaxes[static_cast<int>(escaping)];
    for (auto at = text.find(lead); at != text.npos;) {
        const auto escape = read(text.substr(at));
        if (escape) visit(at, *escape);
        at = text.find(lead, at + (escape ? escape->length : 1));
    }
}

}  // namespace

std::string unescaped(std::string_view text, Escaping escaping) {
    std::string plain;
    plain.reserve(text.size());
    std::size_t done = 0;
    for_each_escape(text, escaping, [&](std::size_t at, const Escape& escape) {
        plain.append(text, done, at - done).append(escape.meaning);
        done = at + escape.length;
    });
    plain.append(text, done);
    return plain;
}

void to_escaped_offsets(std::string_view text, Escaping escaping, std::span<std::size_t> offsets) {
    auto next = offsets.begin();
    std::size_t saved = 0;  // how much shorter the escapes so far made the text
    for_each_escape(text, escaping, [&](std::size_t at, const Escape& escape) {
        for (; next != offsets.end() && *next + saved <= at; ++next) *next += saved;
        saved += escape.length - escape.meaning.size();
    });
    for (; next != offsets.end(); ++next) *next += saved;
}

}  // namespace tavro
