#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "net/http.h"

namespace tavro::net {

// An address or a path in the form to which "/more" can be appended, and in which two spellings compare equal.
std::string without_trailing_slashes(std::string_view address);

// An absolute address, "scheme://host...", with the host that a browser would read in it. Check an address on this
// value and send its text(), which parses to the same value again: then what was checked is what is sent.
//
// Path, query and fragment keep their bytes, escapes and dot segments too. Only what no address may hold is escaped:
// blanks, bytes beyond ASCII, '"', '<' and '>'.
class Url {
  public:
    // Absent without a scheme, "//" and a valid host and port, and for a backslash or a control character anywhere.
    // Blanks at the ends are ignored.
    static std::optional<Url> parse(std::string_view text);

    // In lower case.
    const std::string& scheme() const { return scheme_; }
    // In lower case. An international name is in punycode, an IPv4 address in four decimal numbers however it was
    // written, an IPv6 address in its shortest form and in brackets.
    const std::string& host() const { return host_; }
    // The host without the brackets of an IPv6 address, as a resolver takes it.
    std::string bare_host() const;
    bool host_is_ip_address() const;
    // "localhost", a name below it, 127.0.0.0/8 or [::1].
    bool host_is_loopback() const;
    // The port that is written, else the default of http, https, ws or wss, else 0.
    std::uint16_t port() const;
    // Begins with "/".
    const std::string& path() const { return path_; }

    // These three are present, and empty, when only their "@", "?" or "#" is written.
    const std::optional<std::string>& user_info() const { return user_info_; }
    const std::optional<std::string>& query() const { return query_; }
    const std::optional<std::string>& fragment() const { return fragment_; }

    // The host, with the port unless that is the scheme's default: the value of a Host header.
    std::string authority() const;
    // "https://example.com:8443". Equal origins mean equal scheme, host and port.
    std::string origin() const;
    // Path and query, as they stand in a request line.
    std::string target() const;
    // The whole address.
    std::string text() const;

    // Where a link or a Location header on this address leads. The dot segments of a relative location are resolved.
    std::optional<Url> resolve(std::string_view location) const;
    // This address with the fields, form-encoded, after whatever query it has.
    Url with_query_fields(const FormFields& fields) const;

    bool operator==(const Url&) const = default;

  private:
    Url() = default;
    bool read_authority(std::string_view authority);
    void read_path_query_fragment(std::string_view text);

    std::string scheme_;
    std::optional<std::string> user_info_;
    std::string host_;
    std::optional<std::uint16_t> port_;  // absent for the scheme's default
    std::string path_;
    std::optional<std::string> query_, fragment_;
};

}  // namespace tavro::net
