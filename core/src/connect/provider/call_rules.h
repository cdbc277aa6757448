#pragma once

#include <string_view>

#include "base/json.h"
#include "catalog/connector_spec.h"
#include "net/url.h"

namespace tavro {

// Whether a request reads and changes nothing: a GET, or a POST to a path that ends in "search", "query", "list",
// "filter" or "export", or in "graphql" where the body is {query, variables, operationName} and its document holds
// queries alone. No request with a GraphQL mutation reads.
bool only_reads(std::string_view method, const net::Url& url, const Json& body);

// One call of connector code, or of an agent.
struct ProviderRequest {
    std::string_view method;
    std::string_view path;  // may have a query too
    const Json& query;
    const Json& body;
};

// What connector code may reach: only paths below the connector's `base_url`, and only to read unless it is a write
// handler. Gives the address with its query, or refuses with the rule that the call breaks.
net::Url allowed_address(const ConnectorSpec& spec, const ProviderRequest& request, bool may_write);

}  // namespace tavro
