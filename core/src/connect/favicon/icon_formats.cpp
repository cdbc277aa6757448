#include "favicon/icon_formats.h"

#include <algorithm>
#include <functional>

#include "base/ascii.h"
#include "base/crypto.h"
#include "base/text.h"

namespace tavro {

namespace {

using namespace std::string_view_literals;

constexpr std::size_t kLongestName = 100;
constexpr std::size_t kMostLinks = 3;
constexpr std::size_t kSvgSearch = 400;

constexpr std::pair<std::string_view, std::string_view> kSignatures[] = {
    {"\x89PNG", "image/png"}, {"\0\0\1\0"sv, "image/x-icon"}, {"\xFF\xD8\xFF", "image/jpeg"}, {"GIF8", "image/gif"}};

bool is_octet(const std::string& label) {
    return std::ranges::all_of(label, is_digit) && parse_integer(label).value_or(256) <= 255;
}

struct IconLink {
    int rank;
    std::string href;
};

// The value behind the first "<name>=" of a tag, in any letter case. The name is given in lower case.
std::optional<std::string> tag_attribute(std::string_view tag, std::string_view name) {
    const auto start = ascii_lower(tag).find(std::string(name) + '=');
    if (start == std::string::npos) return std::nullopt;
    const auto value = tag.substr(start + name.size() + 1);
    if (!value.starts_with('"') && !value.starts_with('\''))
        return std::string(value.substr(0, value.find_first_of(" \t\n\v\f\r>")));
    const auto end = value.find(value.front(), 1);
    if (end == value.npos) return std::nullopt;
    return std::string(value.substr(1, end - 1));
}

std::optional<IconLink> icon_link(std::string_view tag) {
    const auto rel = ascii_lower(tag_attribute(tag, "rel").value_or(""));
    const auto href = tag_attribute(tag, "href");
    if (rel.find("icon") == rel.npos || !href || href->starts_with("data:")) return std::nullopt;
    if (rel.find("apple-touch") != rel.npos) return IconLink{3, *href};
    return IconLink{tag_attribute(tag, "sizes").value_or("").empty() ? 1 : 2, *href};
}

std::optional<std::string_view> image_type(std::string_view bytes) {
    for (const auto& [signature, type] : kSignatures)
        if (bytes.starts_with(signature)) return type;
    if (bytes.size() > 12 && bytes.starts_with("RIFF") && bytes.substr(8).starts_with("WEBP")) return "image/webp";
    if (bytes.find("<svg") < kSvgSearch) return "image/svg+xml";
    return std::nullopt;
}

}  // namespace

bool valid_dns_name(std::string_view text) {
    return text.size() <= kLongestName && text.find('.') != text.npos && !text.starts_with('.') &&
           !text.ends_with('.') && only_alnum_or(text, "-.") && !std::ranges::all_of(split(text, '.'), is_octet);
}

std::vector<std::string> domain_candidates(std::string_view host) {
    std::vector<std::string> names{std::string(host)};
    while (std::ranges::count(host, '.') > 1) {
        host.remove_prefix(host.find('.') + 1);
        names.emplace_back(host);
    }
    return names;
}

std::vector<std::string> icon_links(std::string_view page) {
    const auto lowered = ascii_lower(page);
    std::vector<IconLink> links;
    for (auto start = lowered.find("<link"); start != lowered.npos;) {
        const auto end = lowered.find('>', start);
        if (end == lowered.npos) break;
        if (auto link = icon_link(page.substr(start, end - start))) links.push_back(std::move(*link));
        start = lowered.find("<link", end);
    }
    std::ranges::stable_sort(links, std::greater(), &IconLink::rank);
    std::vector<std::string> addresses;
    for (auto& link : links)
        if (addresses.size() < kMostLinks) addresses.push_back(std::move(link.href));
    return addresses;
}

std::optional<std::string> icon_data_url(std::string_view bytes) {
    const auto type = image_type(bytes);
    if (!type || bytes.size() > kLargestIcon) return std::nullopt;
    return std::string("data:").append(*type).append(";base64,").append(base64(bytes));
}

}  // namespace tavro
