#pragma once

#include <string>

#include "base/unlock_outcome.h"
#include "state/settings.h"

namespace tavro {

// Finds the installation's master key: the first line of standard input (TAVRO_KEY_STDIN=1), else TAVRO_MASTER_KEY,
// else, in local mode, the user's keychain, where a key is created the first time a fresh data folder is used. An
// existing keychain item is never replaced.
std::string load_master_key(const Settings& settings);

// The same for a command on data that exist already. Where the desktop application protects the key, and none of those
// places has it, the person signs in through their browser.
std::string load_or_unlock_master_key(const Settings& settings);

// Has the person sign in, and gives their account's share of a protected key.
UnlockOutcome ask_for_key_share(const Settings& settings, const std::string& slug);

}  // namespace tavro
