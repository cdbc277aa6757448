#pragma once

#include "catalog/connector_spec.h"

namespace tavro {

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
