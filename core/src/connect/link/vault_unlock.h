#pragma once

#include <chrono>
#include <string>

#include "base/unlock_outcome.h"
#include "link/browser.h"

namespace tavro {

// Has the person sign in through their browser, and fetches the account's share of the key of that vault. It reads no
// key and stores nothing.
UnlockOutcome vault_unlock(const std::string& account_service, const OpenCommand& open, const std::string& slug,
                           const LeftToPerson& left, std::chrono::milliseconds patience = std::chrono::minutes(5));

}  // namespace tavro
