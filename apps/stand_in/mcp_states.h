#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "base/cancel.h"

namespace tavro::stand_in {

// Whose sign-in to a remote MCP server a returning browser belongs to, by the hash of its state. Each is good once, for
// ten minutes. A restart forgets them.
class McpStates {
  public:
    // False when the hash is another account's, whose code would otherwise go to the wrong machine.
    bool remember(const std::string& state_hash, const std::string& account);
    std::optional<std::string> take_account(const std::string& state_hash);

  private:
    struct Remembered {
        std::string account;
        Deadline expires;
    };
    void forget_expired();

    std::mutex mutex_;
    std::map<std::string, Remembered> states_;
};

}  // namespace tavro::stand_in
