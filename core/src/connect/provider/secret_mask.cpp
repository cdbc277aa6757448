#include "provider/secret_mask.h"

#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>

#include "base/text.h"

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

// A way in which a provider may escape the characters of a text that it repeats.
struct Escaping {
    char lead;
    std::optional<Escape> (*read)(std::string_view);
};
constexpr Escaping kJson{'\\', json_escape};       // \/  \"  \u00e9
constexpr Escaping kMarkup{'&', markup_escape};    // &amp;  &#43;  &#x2F;
constexpr Escaping kPercent{'%', percent_escape};  // %2F  %2f

// Calls `visit` with the offset of each escape and the escape, in their order.
void for_each_escape(std::string_view text, Escaping escaping, auto visit) {
    const auto [lead, read] = escaping;
    for (auto at = text.find(lead); at != text.npos;) {
        const auto escape = read(text.substr(at));
        if (escape) visit(at, *escape);
        at = text.find(lead, at + (escape ? escape->length : 1));
    }
}

// The text with one level of these escapes resolved. What is no valid escape stays as it is.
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

// Replaces ascending offsets into `unescaped(text, escaping)` by the offsets of the same places in the text.
void to_escaped_offsets(std::string_view text, Escaping escaping, std::span<std::size_t> offsets) {
    auto next = offsets.begin();
    std::size_t saved = 0;  // how much shorter the escapes so far made the text
    for_each_escape(text, escaping, [&](std::size_t at, const Escape& escape) {
        for (; next != offsets.end() && *next + saved <= at; ++next) *next += saved;
        saved += escape.length - escape.meaning.size();
    });
    for (; next != offsets.end(); ++next) *next += saved;
}

// The escapes around a secret, from the outside in. An answer may quote JSON in JSON, and an address in an address.
constexpr Escaping kLayers[] = {kJson, kJson, kMarkup, kPercent, kPercent};

// The places of the secrets in a text, which may overlap. Both lists ascend: sorted apart they cover the same bytes.
struct Places {
    std::vector<std::size_t> starts, ends;
};

void find_all(std::string_view secret, std::string_view text, Places& places) {
    for (std::size_t at = 0, end = 0;; ++at) {
        const void* found = memmem(text.data() + at, text.size() - at, secret.data(), secret.size());
        if (!found) return;
        at = static_cast<std::size_t>(static_cast<const char*>(found) - text.data());
        if (at < end) {
            places.ends.pop_back();  // the one before goes on here
        } else {
            places.starts.push_back(at);
        }
        places.ends.push_back(end = at + secret.size());
    }
}

// The places where the secrets stand as they are, or under one or more of the layers. Gives offsets into the text.
Places places_of(const std::vector<std::string>& secrets, std::string_view text, std::span<const Escaping> layers) {
    Places places;
    for (; !layers.empty(); layers = layers.subspan(1)) {
        const auto plain = unescaped(text, layers.front());
        if (plain.size() == text.size()) continue;
        places = places_of(secrets, plain, layers.subspan(1));
        to_escaped_offsets(text, layers.front(), places.starts);
        to_escaped_offsets(text, layers.front(), places.ends);
        break;
    }
    for (const auto& secret : secrets) find_all(secret, text, places);
    std::ranges::sort(places.starts);
    std::ranges::sort(places.ends);
    return places;
}

}  // namespace

SecretMask::SecretMask(const std::vector<std::string>& secrets) {
    for (const auto& secret : secrets) add(secret);
}

void SecretMask::add(std::string_view secret) {
    // A header loses the blanks at its ends, and a form writes a blank as "+".
    for (const auto& form : {std::string(secret), std::string(trim(secret)), replace_all(secret, " ", "+")}) {
        if (covers(form)) continue;
        hidden_.push_back(form);
        shortest_ = std::min(shortest_, form.size());
    }
}

bool SecretMask::covers(std::string_view secret) const {
    return secret.size() < kShortestSecret || contains(hidden_, secret);
}

std::string SecretMask::masked(std::string_view text) const {
    const auto [starts, ends] = hidden_.empty() ? Places() : places_of(hidden_, text, kLayers);
    std::string result;
    result.reserve(text.size());
    std::size_t done = 0;
    for (std::size_t i = 0; i < starts.size(); ++i) {
        if (starts[i] >= done) result.append(text, done, starts[i] - done).append("***");
        done = ends[i];
    }
    return result.append(text, std::min(done, text.size()));
}

std::vector<std::string> SecretMask::mask_json(Json& value) const {
    std::vector<std::string> changed;
    if (!hidden_.empty()) mask_texts(value, changed);
    return changed;
}

void SecretMask::mask_texts(Json& value, std::vector<std::string>& changed) const {
    const auto holds_secret = [&](std::string_view text) {
        // An escape only makes a secret longer.
        auto shown = text.size() < shortest_ ? std::string(text) : masked(text);
        if (shown == text) return false;
        changed.push_back(std::move(shown));
        return true;
    };
    if (value.is_string() && holds_secret(value.text())) value = changed.back();
    if (value.is_structured())
        for (auto& item : value) mask_texts(item, changed);
    const auto members = value.items();
    if (std::ranges::count_if(members, [&](const auto& entry) { return holds_secret(entry.key()); }) == 0) return;
    // Names cannot be changed in place.
    CompactVector<JsonMember> renamed;
    renamed.reserve(members.size());
    for (auto& [name, item] : members) renamed.emplace_back(masked(name), std::move(item));
    value = std::move(renamed);
}

}  // namespace tavro
