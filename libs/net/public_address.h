#pragma once

#include <cstdint>
#include <stop_token>
#include <string_view>

#include "base/cancel.h"
#include "net/client_error.h"
#include "net/url.h"

struct sockaddr;

// The public-address rule: an address that came from outside must not lead to this machine or into its network.
namespace tavro::net {

// Allowing local addresses switches the rule off.
enum class LocalAddresses { refused, allowed };

// Absent unless the address is https and has no credentials. Where local addresses are allowed, 127.0.0.1 and localhost
// may be reached over http too.
std::optional<Url> parse_secure_address(std::string_view text, LocalAddresses local);

// Looks the address's host up and passes when all of its addresses are public. Else a ClientError: UnknownHost for a
// host that does not resolve, AddressRefused, and Cancelled or TimedOut when the resolver is left before it answers. A
// name that only a proxy can look up passes. A name may answer differently the next time, so the request that follows
// must still be `public_only`.
void check_public_host(const Url& url, LocalAddresses local, const std::stop_token& cancel = {},
                       Deadline deadline = Deadline::max());

// The rule for one address, and its refusal. An IPv4-mapped IPv6 address is judged by its IPv4 part.
bool is_public_address(const sockaddr& address);
ClientError private_address_refusal(std::string_view host);

}  // namespace tavro::net
