#pragma once

#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "catalog/connector_spec.h"
#include "definitions/definition_rules.h"
#include "net/url.h"

// The addresses in a connector's definition.
namespace tavro {

// An address that secrets will be sent to: secure, without a fragment, and of a public host. Gives it without blanks at
// its ends. The label names the member in the refusal.
std::string check_address(std::string_view text, std::string_view label, const AddressRule& rule,
                          const std::stop_token& cancel);
// The same without looking the host up, so it may still turn out not to be public.
net::Url check_written_address(std::string_view text, std::string_view label, const AddressRule& rule);
[[noreturn]] void refuse_address(std::string_view label, std::string_view more = "");

// Scheme, host and port; a text that is no address as it is.
std::string origin_of(std::string_view address);
// One spelling for a remote MCP server's address, path included: slashes at its end do not count. Two servers may share
// a host, so whatever belongs to one of them is told by this. A text that is no address as it is.
std::string mcp_server_of(std::string_view address);
// Without the port; absent for a text that is no address.
std::optional<std::string> host_of(std::string_view address);
// That of `base_url` or of `mcp_url`.
std::optional<std::string> provider_host(const ConnectorSpec& spec);

// What a definition says of the request that signs in: where the secrets travel apart from the provider's own requests,
// and what goes with them. Null when they do not.
Json sign_in_request(const ConnectorSpec& spec);

// Secrets are bound to the places that they were entered for, because whoever may change a definition must not learn
// or misuse them. True when the changed definition differs from the stored one in
// - the scheme, host or port of a web API, or anything in the address of an MCP server,
// - the request that signs in, whose path, headers and body are free: it could pay an invoice, or be a message to the
//   definition's author, or
// - the secrets that are the cookies and headers of a session, which pass through a browser that may be the author's.
bool sends_secrets_elsewhere(const ConnectorSpec& stored, const ConnectorSpec& changed);

}  // namespace tavro
