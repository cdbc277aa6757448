#pragma once

#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "connections/connection_changes.h"
#include "provider/providers.h"

namespace tavro {

// What a provider said of a connection's sign-in.
struct SignInCheck {
    std::optional<CheckOutcome> outcome;  // absent when there is nothing to check with
    std::string detail;
    std::optional<std::string> account;  // the provider's data

    bool is_accepted() const { return outcome == CheckOutcome::accepted; }
    bool is_refused() const { return outcome == CheckOutcome::refused; }
};

// Asks the provider whether it accepts the connection, by the connector's `auth_check` or by listing the tools of its
// MCP server, and stores the outcome.
SignInCheck check_sign_in(Providers& providers, Store& store, const ConnectionSnapshot& snapshot,
                          const std::string& person, std::stop_token cancel);

// The same check for whoever asks from outside. Answers {connector, connection, checked, ok, detail, account, refused}.
// Needs `read`. The account is null for a caller who does not see the connector whole.
Json connection_check(Providers& providers, const Caller& caller, std::string_view connector,
                      std::string_view connection, std::stop_token cancel);

// `save_connection`, and under `check` the check of the connection when secrets were given.
Json connection_save(Providers& providers, const Caller& caller, std::string_view connector, const ConnectionForm& form,
                     std::stop_token cancel);

}  // namespace tavro
