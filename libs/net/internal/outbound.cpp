/*
 * Resolves the hosts of outgoing requests and checks their headers before they are sent. look_up
 * first tries the host as a numeric address on the calling thread, and only a real name goes to a
 * second thread, for which the caller waits until an answer, a cancellation or the deadline.
 * Failures leave as a ClientError that tells these cases apart.
 */
#include "net/internal/outbound.h"

#include <fmt/format.h>
#include <netdb.h>

#include <condition_variable>
#include <cstring>
#include <memory>
#include <mutex>

#include "base/text.h"
#include "base/thread.h"
#include "net/client_error.h"
#include "net/internal/messages.h"

namespace tavro::net {

namespace {

using Addresses = std::vector<sockaddr_storage>;

Addresses ask_resolver(const std::string& host, std::uint16_t port, int flags) {
    addrinfo hints{};
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_flags = flags | AI_NUMERICSERV;
    addrinfo* first = nullptr;
    // c_str() would cut the name at a NUL and a different host would be looked up. Every failure
    // gives an empty list.
    if (host.find('\0') != host.npos || getaddrinfo(host.c_str(), std::to_string(port).c_str(), &hints, &first) != 0)
        return {};
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(first, freeaddrinfo);
    Addresses addresses;
    // Copied because the list is freed on return; sockaddr_storage has room for an address of any
    // family.
    for (const auto* entry = first; entry; entry = entry->ai_next)
        std::memcpy(&addresses.emplace_back(), entry->ai_addr, entry->ai_addrlen);
    return addresses;
}

// The system's resolver cannot be interrupted, so it runs on a thread that the caller may leave behind.
Addresses look_up_name(const std::string& host, std::uint16_t port, const std::stop_token& cancel, Deadline deadline) {
    struct Outcome {
        std::mutex mutex;
        std::condition_variable_any known;
        std::optional<Addresses> addresses;
    };
    const ClientError cancelled(Failure::Cancelled, "the request was cancelled");
    if (cancel.stop_requested()) throw cancelled;
    // Shared, as the thread may finish long after the caller has left. It captures copies of the
    // host and port for the same reason.
    const auto outcome = std::make_shared<Outcome>();
    Thread([=] {
        auto addresses = ask_resolver(host, port, 0);
        std::lock_guard lock(outcome->mutex);
        outcome->addresses = std::move(addresses);
        outcome->known.notify_all();
    }).detach();

    std::unique_lock lock(outcome->mutex);
    // An answer that is there wins over a cancellation. An empty list is an answer too, which
    // look_up reports as an unknown host.
    if (outcome->known.wait_until(lock, cancel, deadline, [&] { return outcome->addresses.has_value(); }))
        return *outcome->addresses;
    if (cancel.stop_requested()) throw cancelled;
    throw ClientError(Failure::TimedOut, fmt::format("the look-up of host '{}' timed out", host));
}

}  // namespace

void check_sendable(const Headers& headers) {
    for (const auto& [name, value] : headers)
        if (!is_token(name) || breaks_line(value))
            throw ClientError(Failure::BadRequest, fmt::format("header '{}' is not valid", clean_utf8(name)));
}

Addresses look_up(std::string_view host, std::uint16_t port, const std::stop_token& cancel, Deadline deadline) {
    // The resolver does not take the brackets of a URL's IPv6 host: "[::1]" becomes "::1".
    const std::string bare(host.starts_with('[') && host.ends_with(']') ? host.substr(1, host.size() - 2) : host);
    // AI_NUMERICHOST rules out any query to a name server, so this call needs neither the thread
    // nor the deadline.
    auto addresses = ask_resolver(bare, port, AI_NUMERICHOST);
    if (addresses.empty()) addresses = look_up_name(bare, port, cancel, deadline);
    if (addresses.empty()) throw ClientError(Failure::UnknownHost, fmt::format("host '{}' does not resolve", host));
    return addresses;
}

}  // namespace tavro::net
