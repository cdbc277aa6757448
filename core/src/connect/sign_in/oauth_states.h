#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "db/connection.h"

// The sign-ins that a person has started at a provider. The state is the only proof that the callback has, so it serves
// once and for ten minutes.
namespace tavro {

struct PendingSignIn {
    std::string connector;
    std::string connection;
    std::string verifier;  // proves to the provider that whoever sends the code is who asked for it
    std::string prompt;    // what the provider is to ask the person; empty to leave that to it
};

// Gives a new state: the workspace's name, a dot and 18 random bytes. Runs inside a write, as the taking does.
std::string save_oauth_state(db::Connection& db, std::string_view workspace, const PendingSignIn& sign_in);

// Whether the state could be taken now. Anybody may send one, so ask this before you take the writer.
bool is_known_oauth_state(db::Connection& db, std::string_view state);

// Whether a person has begun to sign this connection in and the provider has not sent them back yet.
bool is_signing_in(db::Connection& db, std::string_view connector, std::string_view connection);

// Spends the state. Absent when it is unknown or expired.
std::optional<PendingSignIn> take_oauth_state(db::Connection& db, std::string_view state);

// A workspace's name may hold dots too.
inline std::string_view oauth_state_workspace(std::string_view state) { return state.substr(0, state.rfind('.')); }

}  // namespace tavro
