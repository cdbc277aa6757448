#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "connections/secrets.h"
#include "connections/token_cache.h"
#include "policy/caller.h"

// What agents and people are told about the connections of connectors. No answer holds the value of a secret.
namespace tavro {

class LiveConnectors;

// Whether the default connection is connected, and who has to act if it is not. Of a session connector also its lanes.
Json connector_authenticate(LiveConnectors& live, const Caller& caller, std::string_view connector);

// Of one connector or of all. Needs `read`.
Json connection_list(TokenCache& tokens, const Caller& caller, const std::optional<std::string>& connector);

// [{name, label, help, set}] for each secret that the definition declares; `optional` is true for one that may be
// missing.
Json declared_secrets(const ConnectorSpec& spec, const ConnectorSecrets& stored);

// For the console and the desktop window: the connectors by name, with their secrets, connections and, of those streams
// that the caller sees whole, the schedules and last runs. Needs `read`.
Json connectors_overview(TokenCache& tokens, const Caller& caller);

}  // namespace tavro
