#pragma once

#include <stop_token>
#include <string>
#include <string_view>

#include "connections/connection_changes.h"
#include "provider/providers.h"

namespace tavro {

// Asks the provider whether it accepts the connection, by the connector's `auth_check` or by listing the tools of its
// MCP server, and stores the outcome. Answers {connector, connection, checked, ok, detail, account, refused}. Needs
// `read`. The account is the provider's data, and null for a caller who does not see the connector whole.
Json connection_check(Providers& providers, const Caller& caller, std::string_view connector,
                      std::string_view connection, std::stop_token cancel);

// The same check with its account, for the server's own decisions.
Json check_sign_in(Providers& providers, Store& store, const ConnectionSnapshot& snapshot, const std::string& person,
                   std::stop_token cancel);

// The same check, for whoever only asks whether the provider refuses the secrets or the sign-in of the connection.
bool connection_is_refused(Providers& providers, Store& store, const ConnectionSnapshot& snapshot,
                           const std::string& person, std::stop_token cancel);

// `save_connection`, and under `check` the check of the connection when secrets were given.
Json connection_save(Providers& providers, const Caller& caller, std::string_view connector, const ConnectionForm& form,
                     std::stop_token cancel);

}  // namespace tavro
