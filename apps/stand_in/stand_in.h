#pragma once

#include <string>

#include "base/cancel.h"
#include "stand_in/one_time.h"
#include "stand_in/relay.h"
#include "stand_in/state_file.h"

namespace tavro::stand_in {

inline constexpr std::string_view kWarning = "Stand-in for the vendor's services: it signs anybody in.";

// Everything that the requests share. Its parts carry their own locks.
struct StandIn {
    StateFolder folder;
    std::string account;  // whom every browser is signed in as

    CancelFlag stop{};
    StateFile clients{folder, "clients.json"};        // by client id
    StateFile tokens{folder, "tokens.json"};          // by the token's hash
    StateFile shares{folder, "shares.json"};          // by account, then by slug
    StateFile workspaces{folder, "workspaces.json"};  // by slug
    StateFile registry{folder, "registry.json"};      // drafts and published connectors
    // Each is for whoever knows the verifier of its challenge.
    struct Code {
        std::string challenge;
        Json grant;
    };
    OneTime<Code> sign_in_codes{}, unlock_codes{};
    OneTime<std::string> mcp_states{};  // the account, by the hash of the state of its sign-in to a remote MCP server
    Relays relays{};
};

}  // namespace tavro::stand_in
