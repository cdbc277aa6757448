#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "base/cancel.h"
#include "stand_in/relay.h"
#include "stand_in/state_file.h"

namespace tavro::stand_in {

inline constexpr std::string_view kWarning = "Stand-in for the vendor's services: it signs anybody in.";

// What a browser carries back to the program that sent it leads to one of these values. Each is good once. A restart
// forgets them.
template <typename Value>
class OneTime {
  public:
    // Gives what stands under the key: this value, unless there was one already.
    Value put(const std::string& key, Value value) {
        const std::lock_guard lock(mutex_);
        return values_.emplace(key, std::move(value)).first->second;
    }
    std::optional<Value> take(const std::string& key) {
        const std::lock_guard lock(mutex_);
        const auto entry = values_.extract(key);
        return entry ? std::optional(std::move(entry.mapped())) : std::nullopt;
    }

  private:
    std::mutex mutex_;
    std::map<std::string, Value> values_;
};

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
