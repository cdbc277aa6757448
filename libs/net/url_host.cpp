// Follows the host parser of the WHATWG URL standard.
#include "net/url_host.h"

#include <arpa/inet.h>
#include <fmt/format.h>
#include <unicode/uidna.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdint>
#include <memory>

#include "base/error.h"
#include "base/text.h"
#include "net/http.h"

namespace tavro::net {

namespace {

// Tested after decoding, so an escape cannot bring one in: "a%2Fb" is refused. The "%" refuses
// what was escaped twice.
constexpr std::string_view kForbiddenInName = "#%/:<>?@[\\]^|";
// DNS carries 253 characters; the rest is room for escapes and for characters that the mapping drops.
constexpr std::size_t kLongestHost = 2048;

std::optional<std::string> ipv6_host(std::string_view written) {
    std::array<unsigned char, 16> bytes{};
    if (inet_pton(AF_INET6, std::string(written).c_str(), bytes.data()) != 1) return std::nullopt;
    std::array<unsigned, 8> groups{};
    for (std::size_t at = 0; at < 8; ++at) groups[at] = bytes[2 * at] * 256u + bytes[2 * at + 1];

    // The first of the longest runs of zeros becomes "::". inet_ntop would write some addresses with a dotted end.
    auto gap = groups.end();
    // Starting at one keeps a single zero group written out.
    std::ptrdiff_t gap_length = 1;
    for (auto start = groups.begin(); start != groups.end(); ++start) {
        const auto length = std::find_if(start, groups.end(), [](unsigned group) { return group != 0; }) - start;
        // Only a longer run replaces the one found, so of equal ones the first stays:
        // 2001:db8:0:0:1:0:0:1 becomes [2001:db8::1:0:0:1].
        if (length > gap_length) std::tie(gap, gap_length) = std::pair(start, length);
    }
    if (gap == groups.end()) return fmt::format("[{:x}]", fmt::join(groups, ":"));
    // When all groups are zero, both sides are empty, which leaves "[::]".
    return fmt::format("[{:x}::{:x}]", fmt::join(groups.begin(), gap, ":"),
                       fmt::join(gap + gap_length, groups.end(), ":"));
}

// Decimal, octal after "0", or hexadecimal after "0x".
std::optional<std::uint32_t> ipv4_number(std::string_view part) {
    // Without digits `from_chars` would fail, but this counts as zero.
    if (part == "0x") return 0;
    // The name is in lower case by now, so "0X" needs no test. "010" is 8, and "08" fails below at
    // the 8.
    const int base = part.starts_with("0x") ? 16 : part.starts_with('0') ? 8 : 10;
    if (base == 16) part.remove_prefix(2);
    std::uint32_t number = 0;
    const auto [end, error] = std::from_chars(part.data(), part.data() + part.size(), number, base);
    // Refuses leftover characters, an empty part and what exceeds 32 bits.
    if (error != std::errc() || end != part.data() + part.size()) return std::nullopt;
    return number;
}

bool looks_like_number(std::string_view label) {
    if (label.starts_with("0x")) return label.find_first_not_of("0123456789abcdef", 2) == label.npos;
    return !label.empty() && label.find_first_not_of("0123456789") == label.npos;
}

// One to four numbers, of which the last fills all the bytes that are left: "127.1" is 127.0.0.1.
std::optional<std::string> ipv4_host(const std::vector<std::string>& parts) {
    if (parts.size() > 4) return std::nullopt;
    std::uint64_t address = 0;
    for (std::size_t at = 0; at < parts.size(); ++at) {
        // In "127.1" the first part has 8 bits and the last 8 * (4 - 1) = 24, so the address is
        // 127 << 24 | 1.
        const auto bits = at + 1 < parts.size() ? 8 : 8 * (4 - at);
        const auto number = ipv4_number(parts[at]);
        // Widened, because a lone part has 32 bits and a 32-bit value may not be shifted by that
        // many. In "256.1", 256 >> 8 is 1, so it is refused.
        if (!number || std::uint64_t{*number} >> bits) return std::nullopt;
        address = address << bits | *number;
    }
    return fmt::format("{}.{}.{}.{}", address >> 24, address >> 16 & 255, address >> 8 & 255, address & 255);
}

std::optional<std::string> ascii_name(const std::string& name) {
    if (std::ranges::all_of(name, [](unsigned char c) { return c < 0x80; })) return ascii_lower(name);

    constexpr auto kOptions = UIDNA_NONTRANSITIONAL_TO_ASCII | UIDNA_CHECK_BIDI | UIDNA_CHECK_CONTEXTJ;
    constexpr std::uint32_t kBrowsersAllow =
        UIDNA_ERROR_EMPTY_LABEL | UIDNA_ERROR_LEADING_HYPHEN | UIDNA_ERROR_TRAILING_HYPHEN | UIDNA_ERROR_HYPHEN_3_4;
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<UIDNA, decltype(&uidna_close)> idna(uidna_openUTS46(kOptions, &status), uidna_close);
    // A failure to open ICU says nothing about the address, so it throws instead of refusing the
    // host.
    if (U_FAILURE(status)) throw Error(fmt::format("international names cannot be read: {}", u_errorName(status)));
    UIDNAInfo info = UIDNA_INFO_INITIALIZER;
    std::array<char, 256> ascii{};
    const auto length = uidna_nameToASCII_UTF8(idna.get(), name.data(), static_cast<int>(name.size()), ascii.data(),
                                               ascii.size(), &info, &status);
    // `status` also fails when the result exceeds the 256 bytes. `info.errors` holds what is wrong
    // with the name, of which the kinds in `kBrowsersAllow` pass.
    if (U_FAILURE(status) || (info.errors & ~kBrowsersAllow)) return std::nullopt;
    return std::string(ascii.data(), length);
}

bool is_forbidden_in_name(char c) { return c <= ' ' || c == 0x7f || kForbiddenInName.find(c) != std::string::npos; }

}  // namespace

std::optional<std::string> normalised_host(std::string_view written) {
    if (written.size() > kLongestHost) return std::nullopt;
    if (written.starts_with('[') && written.ends_with(']')) return ipv6_host(written.substr(1, written.size() - 2));

    const auto decoded = percent_decode(written);
    const auto name = decoded ? ascii_name(*decoded) : std::nullopt;
    if (!name || name->empty() || std::ranges::any_of(*name, is_forbidden_in_name)) return std::nullopt;

    auto labels = split(*name, '.');
    // A final dot must not hide an address: "127.0.0.1." gives 127.0.0.1. A name keeps its dot,
    // since `name` is returned as it is.
    if (labels.size() > 1 && labels.back().empty()) labels.pop_back();
    return looks_like_number(labels.back()) ? ipv4_host(labels) : name;
}

}  // namespace tavro::net
