#pragma once

#include <map>
#include <mutex>
#include <string>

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

    // Held from loading a definition to storing it, so that parallel edits do not undo each other. It is taken before
    // the writer.
    [[nodiscard]] std::unique_lock<std::mutex> lock_definitions(const std::string& workspace) {
        std::unique_lock finding(mutex_);
        std::mutex& lock = definition_locks_[workspace];
        finding.unlock();
        return std::unique_lock(lock);
    }

    BrowserHub& hub;
    const DefinitionRules rules;
    LaneWinners lanes;
    PasswordTurns passwords;
    RefreshTokens refresh_tokens;
    TokenCache tokens;

  private:
    std::mutex mutex_;
    std::map<std::string, std::mutex> definition_locks_;
};

}  // namespace tavro
