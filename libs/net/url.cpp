/*
 * Splits an absolute address into its parts and puts them together again in one normal form.
 * `parse` refuses ambiguous characters, takes the scheme, lets `read_authority` settle user info,
 * port and host, and gives the rest to `read_path_query_fragment`. A default port is not stored,
 * so an origin compares equal with and without it. `resolve` parses a location afresh when it
 * names a scheme or host, and else changes only path, query and fragment of a copy.
 */
#include "net/url.h"

#include <arpa/inet.h>
#include <fmt/format.h>

#include <algorithm>
#include <charconv>

#include "base/ascii.h"
#include "base/text.h"
#include "net/url_host.h"

namespace tavro::net {

namespace {

constexpr std::pair<std::string_view, std::uint16_t> kDefaultPorts[] = {
    {"http", 80}, {"https", 443}, {"ws", 80}, {"wss", 443}};

std::optional<std::uint16_t> default_port(std::string_view scheme) {
    for (const auto& [name, port] : kDefaultPorts)
        if (name == scheme) return port;
    return std::nullopt;
}

// Only what no address may hold is escaped.
std::string sendable(std::string_view text) { return percent_encode(text, "!#$%&'()*+,-./:;=?@[]^_`{|}~"); }

// Parsers disagree on a backslash and on control characters, so an address that has one could name two hosts.
bool has_ambiguous_character(std::string_view text) {
    // Unsigned, so that bytes beyond ASCII do not count as less than a blank and get refused.
    return std::ranges::any_of(text, [](unsigned char c) { return c < ' ' || c == 0x7f || c == '\\'; });
}

// What stands before the first ":", when that is a scheme.
std::optional<std::string_view> leading_scheme(std::string_view text) {
    const auto end =
        std::ranges::find_if_not(text, [](char c) { return is_alnum(c) || c == '+' || c == '-' || c == '.'; });
    // On an empty text the first test already returns, so `front` is not reached.
    if (end == text.end() || *end != ':' || !is_alpha(text.front())) return std::nullopt;
    return std::string_view(text.begin(), end);
}

// Takes the first `mark` and all that follows off the text, and gives what followed.
std::optional<std::string> take_after(std::string_view& text, char mark) {
    const auto at = text.find(mark);
    // Absent and empty differ: "/a" has no query, "/a?" an empty one.
    if (at == text.npos) return std::nullopt;
    const auto rest = text.substr(at + 1);
    text = text.substr(0, at);
    return sendable(rest);
}

// The path begins with "/".
std::string without_dot_segments(std::string_view path) {
    std::vector<std::string> kept;
    bool ends_in_dots = false;
    for (auto& segment : split(path.substr(1), '/')) {
        const auto dots = replace_all(ascii_lower(segment), "%2e", ".");
        ends_in_dots = dots == "." || dots == "..";
        // A ".." with nothing left to drop is itself dropped: "/../a" is "/a".
        if (dots == ".." && !kept.empty()) kept.pop_back();
        if (!ends_in_dots) kept.push_back(std::move(segment));
    }
    // A path that ends in dots names a directory: "/a/b/.." gives "/a/", not "/a".
    if (ends_in_dots) kept.emplace_back();
    return "/" + join(kept, "/");
}

}  // namespace

std::optional<Url> Url::parse(std::string_view text) {
    if (has_ambiguous_character(text)) return std::nullopt;
    text = trim(text);
    const auto scheme = leading_scheme(text);
    if (!scheme || !text.substr(scheme->size()).starts_with("://")) return std::nullopt;
    text.remove_prefix(scheme->size() + 3);

    Url url;
    // Set first, since `read_authority` compares the port with the default of this scheme.
    url.scheme_ = ascii_lower(*scheme);
    const auto authority = text.substr(0, text.find_first_of("/?#"));
    if (!url.read_authority(authority)) return std::nullopt;
    url.read_path_query_fragment(text.substr(authority.size()));
    if (url.path_.empty()) url.path_ = "/";
    return url;
}

bool Url::read_authority(std::string_view authority) {
    if (const auto at = authority.rfind('@'); at != authority.npos) {
        // The last "@" divides. Earlier ones are escaped, so "a@b@host" has the user info "a%40b"
        // and its text parses to the same value again.
        user_info_ = replace_all(sendable(authority.substr(0, at)), "@", "%40");
        authority.remove_prefix(at + 1);
    }
    // In "[::1]" the last colon belongs to the address; in "[::1]:8080" it starts the port.
    if (const auto colon = authority.rfind(':'); colon != authority.npos && !authority.ends_with(']')) {
        const auto digits = authority.substr(colon + 1);
        const auto* const end = digits.data() + digits.size();
        std::uint16_t port = 0;
        const bool is_port = std::from_chars(digits.data(), end, port) == std::from_chars_result{end, {}};
        // 65536 overflows and is refused, as "80x" is. "host:" passes and means the default port.
        if (!is_port && !digits.empty()) return false;
        if (is_port && port != default_port(scheme_)) port_ = port;
        authority = authority.substr(0, colon);
    }
    host_ = normalised_host(authority).value_or("");
    return !host_.empty();
}

void Url::read_path_query_fragment(std::string_view text) {
    // The fragment comes off first, because a "?" behind the "#" belongs to it.
    fragment_ = take_after(text, '#');
    query_ = take_after(text, '?');
    path_ = sendable(text);
}

std::string Url::bare_host() const { return host_.starts_with('[') ? host_.substr(1, host_.size() - 2) : host_; }

bool Url::host_is_ip_address() const {
    in_addr ipv4{};
    return host_.starts_with('[') || inet_pton(AF_INET, host_.c_str(), &ipv4) == 1;
}

bool Url::host_is_loopback() const {
    // The prefix is tested on addresses only: "127.example.com" is a name. `normalised_host` has
    // already made "127.1" into 127.0.0.1.
    if (host_is_ip_address()) return host_.starts_with("127.") || host_ == "[::1]";
    const auto name = without_last_dot(host_);
    return name == "localhost" || name.ends_with(".localhost");
}

std::uint16_t Url::port() const { return port_ ? *port_ : default_port(scheme_).value_or(0); }

std::string Url::authority() const { return port_ ? fmt::format("{}:{}", host_, *port_) : host_; }

std::string Url::origin() const { return scheme_ + "://" + authority(); }

std::string Url::target() const { return query_ ? path_ + "?" + *query_ : path_; }

std::string Url::text() const {
    return fmt::format("{}://{}{}{}{}", scheme_, user_info_ ? *user_info_ + "@" : "", authority(), target(),
                       fragment_ ? "#" + *fragment_ : "");
}

std::optional<Url> Url::resolve(std::string_view location) const {
    if (has_ambiguous_character(location)) return std::nullopt;
    location = trim(location);
    if (leading_scheme(location)) return parse(location);
    if (location.starts_with("//")) return parse(fmt::format("{}:{}", scheme_, location));

    Url url = *this;
    url.read_path_query_fragment(location);
    // A location such as "?x=2" or "#top" stays on this path. This address's query is kept unless
    // the location has one; its fragment is not.
    if (url.path_.empty()) {
        url.path_ = path_;
        if (!url.query_) url.query_ = query_;
        return url;
    }
    // "c" on "/a/b" becomes "/a/c": all up to the last slash is put before it.
    if (!url.path_.starts_with('/')) url.path_.insert(0, path_, 0, path_.rfind('/') + 1);
    url.path_ = without_dot_segments(url.path_);
    return url;
}

Url Url::with_query_fields(const FormFields& fields) const {
    Url url = *this;
    // Some servers take a "+" as it stands. Where a value holds one, it is escaped.
    const auto added = replace_all(form_encode(fields), "+", "%20");
    // An empty query gets no "&" before the new fields, and without fields the query stays as it
    // is.
    if (!fields.empty()) url.query_ = (query_ && !query_->empty() ? *query_ + "&" : "") + added;
    return url;
}

std::string without_trailing_slashes(std::string_view address) {
    while (address.ends_with('/')) address.remove_suffix(1);
    return std::string(address);
}

}  // namespace tavro::net
