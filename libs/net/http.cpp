/*
 * Looks up and replaces headers, and translates between plain text and the escaped text of URLs
 * and forms. Both decoders share unescaped(), which passes a broken escape through and reports it
 * only when asked: percent_decode() then gives nothing, while form_decode() keeps the text.
 * Nothing here holds state between calls.
 */
#include "net/http.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/crypto.h"
#include "base/text.h"

namespace tavro::net {

namespace {

// A broken escape stays as it is.
std::string unescaped(std::string_view text, bool* is_broken = nullptr) {
    std::string bytes;
    for (std::size_t at = 0; at < text.size(); ++at) {
        const bool is_escape = text[at] == '%';
        // At the last character `at + 1` equals the size, which substr() still accepts, so a
        // trailing "%" gives an empty piece and counts as broken.
        const auto byte = is_escape ? unhex(text.substr(at + 1, 2)).value_or("") : "";
        if (is_broken && is_escape && byte.empty()) *is_broken = true;
        bytes += byte.empty() ? text[at] : byte[0];
        if (!byte.empty()) at += 2;
    }
    return bytes;
}

}  // namespace

std::optional<std::string_view> Headers::find(std::string_view name) const {
    for (const auto& [key, value] : entries_)
        if (ascii_iequals(key, name)) return value;
    return std::nullopt;
}

void Headers::set(std::string_view name, std::string value) {
    // The new entry goes to the end, so a replaced header loses its old place in the order.
    std::erase_if(entries_, [&](const auto& entry) { return ascii_iequals(entry.first, name); });
    add(std::string(name), std::move(value));
}

std::optional<std::string_view> visible_header(const Headers& headers, std::string_view name) {
    const auto value = headers.find(name);
    const auto visible = [](char c) { return (c >= ' ' && c <= '~') || c == '\t'; };
    return value && std::ranges::all_of(*value, visible) ? value : std::nullopt;
}

bool is_token(std::string_view text) { return !text.empty() && only_alnum_or(text, "!#$%&'*+-.^_`|~"); }

std::optional<std::string> percent_decode(std::string_view text) {
    bool is_broken = false;
    auto decoded = unescaped(text, &is_broken);
    return is_broken || !valid_utf8(decoded) ? std::nullopt : std::optional(std::move(decoded));
}

std::string percent_encode(std::string_view text, std::string_view kept) {
    std::string encoded;
    for (const char c : text) {
        if (is_alnum(c) || kept.find(c) != kept.npos)
            encoded += c;
        else
            encoded += fmt::format("%{:02X}", static_cast<unsigned char>(c));
    }
    return encoded;
}

std::string form_encode(const FormFields& fields) {
    // The blank is kept by the first step so that the second can turn it into "+". A real plus is
    // escaped by then: "a b+c" becomes "a+b%2Bc".
    const auto encoded = [](std::string_view text) { return replace_all(percent_encode(text, "*-._ "), " ", "+"); };
    std::vector<std::string> pairs;
    for (const auto& [name, value] : fields) pairs.push_back(encoded(name) + "=" + encoded(value));
    return join(pairs, "&");
}

FormFields form_decode(std::string_view text) {
    // Plus signs are replaced before the escapes are read, or the plus from "%2B" would become a
    // blank too.
    const auto decoded = [](std::string_view part) { return clean_utf8(unescaped(replace_all(part, "+", " "))); };
    FormFields fields;
    for (const std::string_view pair : split(text, '&')) {
        // Only the first "=" divides: "a=b=c" gives "a" and "b=c". Without one, `equals` is the
        // size and the value is empty.
        const auto equals = std::min(pair.find('='), pair.size());
        if (!pair.empty())
            fields.emplace_back(decoded(pair.substr(0, equals)),
                                decoded(pair.substr(std::min(equals + 1, pair.size()))));
    }
    return fields;
}

std::optional<std::string> query_value(std::string_view query, std::string_view name) {
    for (auto& field : form_decode(query))
        if (field.first == name) return std::move(field.second);
    return std::nullopt;
}

}  // namespace tavro::net
