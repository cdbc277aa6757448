#include "net/http.h"

#include <algorithm>

#include "base/ascii.h"
#include "base/text.h"

namespace tavro::net {

namespace {

constexpr std::string_view kHexDigits = "0123456789ABCDEF";

bool is_unreserved(char c) { return is_alnum(c) || c == '-' || c == '.' || c == '_' || c == '~'; }

}  // namespace

std::optional<std::string_view> Headers::find(std::string_view name) const {
    for (const auto& [key, value] : entries_)
        if (ascii_iequals(key, name)) return value;
    return std::nullopt;
}

void Headers::set(std::string_view name, std::string value) {
    std::erase_if(entries_, [&](const auto& entry) { return ascii_iequals(entry.first, name); });
    add(std::string(name), std::move(value));
}

std::optional<std::string_view> visible_header(const Headers& headers, std::string_view name) {
    const auto value = headers.find(name);
    const auto visible = [](char c) { return (c >= ' ' && c <= '~') || c == '\t'; };
    return value && std::ranges::all_of(*value, visible) ? value : std::nullopt;
}

bool is_token(std::string_view text) { return !text.empty() && only_alnum_or(text, "!#$%&'*+-.^_`|~"); }

std::optional<std::string> percent_decode(std::string_view text, bool plus_is_space) {
    std::string decoded;
    decoded.reserve(text.size());
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text[at] == '%') {
            const auto high = text.size() - at > 2 ? hex_digit(text[at + 1]) : std::nullopt;
            const auto low = high ? hex_digit(text[at + 2]) : std::nullopt;
            if (!low) return std::nullopt;
            decoded += static_cast<char>(*high * 16 + *low);
            at += 2;
        } else {
            decoded += plus_is_space && text[at] == '+' ? ' ' : text[at];
        }
    }
    if (!valid_utf8(decoded)) return std::nullopt;
    return decoded;
}

std::string percent_encode(std::string_view text) {
    std::string encoded;
    for (const char c : text) {
        if (is_unreserved(c)) {
            encoded += c;
        } else {
            const auto byte = static_cast<unsigned char>(c);
            encoded += {'%', kHexDigits[byte >> 4], kHexDigits[byte & 15]};
        }
    }
    return encoded;
}

std::optional<std::string> query_value(std::string_view query, std::string_view key) {
    while (!query.empty()) {
        const auto pair = query.substr(0, query.find('&'));
        query.remove_prefix(std::min(query.size(), pair.size() + 1));
        const auto equals = std::min(pair.find('='), pair.size());
        if (percent_decode(pair.substr(0, equals), true) != key) continue;
        return percent_decode(pair.substr(std::min(equals + 1, pair.size())), true);
    }
    return std::nullopt;
}

}  // namespace tavro::net
