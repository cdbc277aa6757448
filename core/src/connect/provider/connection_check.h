#pragma once

#include <stop_token>
#include <string_view>

#include "connections/connection_changes.h"
#include "provider/providers.h"

namespace tavro {

// Asks the provider whether it accepts the connection, by the connector's `auth_check` or by listing the tools of its
// MCP server, and stores the outcome. Answers {connector, connection, checked, ok, detail, account}. `account` is the
// provider's data: not every caller may see it.
Json connection_check(Providers& providers, Store& store, const ConnectionSnapshot& snapshot, std::stop_token cancel);

// The same check, for whoever only asks whether the provider refuses the secrets or the sign-in of the connection.
bool connection_is_refused(Providers& providers, Store& store, const ConnectionSnapshot& snapshot,
                           std::stop_token cancel);

// `save_connection`, and under `check` the check of the connection when secrets were given.
Json connection_save(Providers& providers, Store& store, std::string_view connector, const ConnectionForm& form,
                     std::string_view actor, std::stop_token cancel);

}  // namespace tavro
