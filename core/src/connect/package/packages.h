#pragma once

#include <string_view>

#include "package/registry.h"
#include "policy/caller.h"

// How connectors travel between workspaces. Both operations need `schema`, and a refusal leaves nothing behind.
namespace tavro {

class LiveConnectors;

// Files a complete connector at the registry as a draft, which only a person can publish there. It shows the code to
// others, so the person must see every stream whole.
Json connector_publish_request(const ConnectorRegistry& registry, const Caller& caller, std::string_view connector);

// Defines a published package as an ordinary connector: under `name`, or under its own when that is empty.

Json connector_install(const ConnectorRegistry& registry, LiveConnectors& live, const Caller& caller,
                       const PackageAddress& address, std::string_view name);

}  // namespace tavro
