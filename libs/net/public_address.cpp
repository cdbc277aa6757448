#include "net/public_address.h"

#include <fmt/format.h>
#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <span>

#include "base/env.h"
#include "base/thread.h"

namespace tavro::net {

namespace {

struct Range {
    std::array<unsigned char, 16> prefix;
    int bits;

    bool holds(const unsigned char* address) const {
        const int whole = bits / 8, rest = bits % 8;
        return std::equal(address, address + whole, prefix.begin()) &&
               (rest == 0 || (address[whole] ^ prefix[whole]) >> (8 - rest) == 0);
    }
};

constexpr Range kPrivateIpv4[] = {{{0}, 32},        {{10}, 8},       {{100, 64}, 10}, {{127}, 8},
                                  {{169, 254}, 16}, {{172, 16}, 12}, {{192, 168}, 16}};
// The first range is :: and ::1.
constexpr Range kPrivateIpv6[] = {{{0}, 127}, {{0xfc}, 7}, {{0xfe, 0x80}, 10}};
constexpr Range kMappedIpv4 = {{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff}, 96};

bool in_none(std::span<const Range> ranges, const unsigned char* address) {
    return std::ranges::none_of(ranges, [&](const Range& range) { return range.holds(address); });
}

enum class Verdict { Public, Private, Unresolved };

Verdict look_up(const std::string& host, std::uint16_t port, int flags) {
    addrinfo hints{};
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_flags = flags | AI_NUMERICSERV;
    addrinfo* first = nullptr;
    if (host.find('\0') != host.npos || getaddrinfo(host.c_str(), std::to_string(port).c_str(), &hints, &first) != 0)
        return Verdict::Unresolved;
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> addresses(first, freeaddrinfo);
    for (const auto* entry = first; entry; entry = entry->ai_next)
        if (!is_public_address(*entry->ai_addr)) return Verdict::Private;
    return first ? Verdict::Public : Verdict::Private;
}

// The system's resolver cannot be interrupted, so it runs on a thread that the caller may leave behind.
Verdict look_up_name(const std::string& host, std::uint16_t port, const std::stop_token& cancel, Deadline deadline) {
    struct Outcome {
        std::mutex mutex;
        std::condition_variable_any known;
        std::optional<Verdict> verdict;
    };
    const auto outcome = std::make_shared<Outcome>();
    Thread([=] {
        const auto verdict = look_up(host, port, 0);
        std::lock_guard lock(outcome->mutex);
        outcome->verdict = verdict;
        outcome->known.notify_all();
    }).detach();

    std::unique_lock lock(outcome->mutex);
    if (outcome->known.wait_until(lock, cancel, deadline, [&] { return outcome->verdict.has_value(); }))
        return *outcome->verdict;
    if (cancel.stop_requested()) throw ClientError(Failure::Cancelled, "the request was cancelled");
    throw ClientError(Failure::TimedOut, fmt::format("the look-up of host '{}' timed out", host));
}

}  // namespace

bool local_addresses_allowed() { return env("TAVRO_ALLOW_LOCAL") == "1"; }

void check_public_host(std::string_view host, std::uint16_t port, const std::stop_token& cancel, Deadline deadline) {
    if (local_addresses_allowed()) return;
    const std::string bare(host.starts_with('[') && host.ends_with(']') ? host.substr(1, host.size() - 2) : host);
    auto verdict = look_up(bare, port, AI_NUMERICHOST);
    if (verdict == Verdict::Unresolved) verdict = look_up_name(bare, port, cancel, deadline);
    if (verdict == Verdict::Unresolved)
        throw ClientError(Failure::Unreachable, fmt::format("host '{}' does not resolve", host));
    if (verdict == Verdict::Private) throw private_address_refusal(host);
}

bool is_public_address(const sockaddr& address) {
    if (address.sa_family == AF_INET) {
        const auto& ipv4 = reinterpret_cast<const sockaddr_in&>(address).sin_addr;
        return in_none(kPrivateIpv4, reinterpret_cast<const unsigned char*>(&ipv4));
    }
    if (address.sa_family != AF_INET6) return false;
    const unsigned char* ipv6 = reinterpret_cast<const sockaddr_in6&>(address).sin6_addr.s6_addr;
    return kMappedIpv4.holds(ipv6) ? in_none(kPrivateIpv4, ipv6 + 12) : in_none(kPrivateIpv6, ipv6);
}

ClientError private_address_refusal(std::string_view host) {
    return {Failure::AddressRefused, fmt::format("host '{}' resolves to a private or local address: refused", host)};
}

}  // namespace tavro::net
