#pragma once

#include <map>
#include <mutex>
#include <string>
#include <utility>

#include "connections/token_cache.h"
#include "definitions/definition_rules.h"
#include "sign_in/lanes.h"
#include "sign_in/password_turns.h"
#include "sign_in/refresh_tokens.h"

namespace tavro {

class BrowserHub;

// What a server keeps in memory beside the stored connectors of all its workspaces.
class LiveConnectors {
  public:
    explicit LiveConnectors(BrowserHub& hub, DefinitionRules rules = {}) : hub(hub), rules(rules) {}

    using DefinitionLock = std::unique_lock<std::recursive_mutex>;
    // Held from loading a definition to storing it, so that parallel edits do not undo each other. It is taken before
    // the writer. Who holds it may call what takes it.
    [[nodiscard]] DefinitionLock lock_definitions(const std::string& workspace) {
        return DefinitionLock(find_lock(definition_locks_, workspace));
    }

    // Held while a tool of a remote MCP server is brought in. Its stream makes a new version of the server's connector,
    // in which every other stream that is being brought in would have to be tried again.
    [[nodiscard]] std::unique_lock<std::mutex> lock_server(const std::string& workspace, const std::string& server) {
        return std::unique_lock(find_lock(server_locks_, std::pair(workspace, server)));
    }

    BrowserHub& hub;
    const DefinitionRules rules;
    LaneWinners lanes;
    PasswordTurns passwords;
    RefreshTokens refresh_tokens;
    TokenCache tokens;

  private:
    template <typename Key, typename Lock>
    Lock& find_lock(std::map<Key, Lock>& locks, const Key& key) {
        const std::lock_guard finding(mutex_);
        return locks[key];
    }

    std::mutex mutex_;
    std::map<std::string, std::recursive_mutex> definition_locks_;
    std::map<std::pair<std::string, std::string>, std::mutex> server_locks_;
};

}  // namespace tavro
