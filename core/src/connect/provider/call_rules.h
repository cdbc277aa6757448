#pragma once

#include <string_view>

#include "base/json_view.h"
#include "catalog/connector_spec.h"
#include "net/url.h"

namespace tavro {

// Whether a POST to this path is a read: its last segment is "search", "query", "list", "filter" or "export".
bool is_read_path(std::string_view path);

// What connector code may reach: only paths below the connector's `base_url`, and only to read unless it is a write
// handler. Gives the address of the path, or refuses with the rule that the call breaks.
net::Url allowed_address(const ConnectorSpec& spec, std::string_view method, std::string_view path, bool may_write);

// For a call that may only read, with the address as it is sent: GraphQL takes reads and changes at one address.
void refuse_mutation(const net::Url& url, const Json& body);

}  // namespace tavro
