#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "db/connection.h"

// The sign-ins that a person has started at a provider. The state is the only proof that the callback has, so it serves
// once and for ten minutes. Both functions run inside a write.
namespace tavro {

struct PendingSignIn {
    std::string connector;
    std::string connection;
};

// Gives a new state: the workspace's name, a dot and 18 random bytes.
std::string store_oauth_state_save(db::Connection& db, std::string_view workspace, const PendingSignIn& sign_in);

// Spends the state. Absent when it is unknown or expired.
std::optional<PendingSignIn> store_oauth_state_take(db::Connection& db, std::string_view state);

inline std::string_view oauth_state_workspace(std::string_view state) { return state.substr(0, state.find('.')); }

}  // namespace tavro
