/*
 * Decides which URLs are acceptable as secure addresses and whether a host lies outside the
 * private networks. The host check looks the name up and tests the resulting addresses against the
 * tables of ranges; a single private one is enough to refuse the host. Allowing local addresses
 * skips that check entirely and also admits plain http to this machine.
 */
#include "net/public_address.h"

#include <fmt/format.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <span>

#include "net/internal/address_range.h"
#include "net/internal/outbound.h"
#include "net/proxy.h"
#include "net/url_host.h"

namespace tavro::net {

namespace {

constexpr AddressRange kPrivateIpv4[] = {{{0}, 32},        {{10}, 8},       {{100, 64}, 10}, {{127}, 8},
                                         {{169, 254}, 16}, {{172, 16}, 12}, {{192, 168}, 16}};
// The first range is :: and ::1.
constexpr AddressRange kPrivateIpv6[] = {{{0}, 127}, {{0xfc}, 7}, {{0xfe, 0x80}, 10}};
constexpr AddressRange kMappedIpv4 = {{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff}, 96};

// For a name that a proxy looks up too: where only the proxy reaches a name server, no answer ever comes.
constexpr std::chrono::seconds kTimeForKnownName{1};

bool in_none(std::span<const AddressRange> ranges, const unsigned char* address) {
    return std::ranges::none_of(ranges, [&](const AddressRange& range) { return range.holds(address); });
}

}  // namespace

std::optional<Url> parse_secure_address(std::string_view text, LocalAddresses local) {
    auto url = Url::parse(text);
    if (!url || url->user_info()) return std::nullopt;
    const bool this_machine = url->scheme() == "http" && (url->host() == "127.0.0.1" || url->host() == "localhost");
    return url->scheme() == "https" || (this_machine && local == LocalAddresses::allowed) ? url : std::nullopt;
}

void check_public_host(const Url& url, LocalAddresses local, const std::stop_token& cancel, Deadline deadline) {
    if (local == LocalAddresses::allowed) return;
    const bool may_be_unknown = is_resolved_by_proxy(url);
    if (may_be_unknown) deadline = std::min(deadline, deadline_after(kTimeForKnownName));
    try {
        for (const auto& address : look_up(without_last_dot(url.host()), url.port(), cancel, deadline))
            if (!is_public_address(reinterpret_cast<const sockaddr&>(address)))
                throw private_address_refusal(url.host());
    } catch (const ClientError& error) {
        // The refusal thrown in the loop above lands here too. Its kind is neither of these, so it
        // is thrown on even when a proxy does the lookup.
        const bool unknown = error.kind() == Failure::UnknownHost || error.kind() == Failure::TimedOut;
        if (!unknown || !may_be_unknown) throw;
    }
}

bool is_public_address(const sockaddr& address) {
    if (address.sa_family == AF_INET) {
        const auto& ipv4 = reinterpret_cast<const sockaddr_in&>(address).sin_addr;
        return in_none(kPrivateIpv4, reinterpret_cast<const unsigned char*>(&ipv4));
    }
    // An address of another family cannot be compared with the tables, so it counts as not public.
    if (address.sa_family != AF_INET6) return false;
    const unsigned char* ipv6 = reinterpret_cast<const sockaddr_in6&>(address).sin6_addr.s6_addr;
    return kMappedIpv4.holds(ipv6) ? in_none(kPrivateIpv4, ipv6 + 12) : in_none(kPrivateIpv6, ipv6);
}

ClientError private_address_refusal(std::string_view host) {
    return {Failure::AddressRefused, fmt::format("host '{}' resolves to a private or local address: refused", host)};
}

}  // namespace tavro::net
