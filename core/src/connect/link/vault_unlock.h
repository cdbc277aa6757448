#pragma once

#include <chrono>
#include <string>

namespace tavro {

struct UnlockOutcome {
    // The exit status of the command: the desktop application tells the two failures apart by it.
    enum Status { unlocked = 0, refused = 2, unanswered = 3 } status;
    std::string text;  // the share, or why there is none
};

// Has the person sign in through their browser, and fetches the account's share of the key of that vault. It reads no
// key and stores nothing.
UnlockOutcome vault_unlock(const std::string& slug, std::chrono::milliseconds patience = std::chrono::minutes(5));

}  // namespace tavro
