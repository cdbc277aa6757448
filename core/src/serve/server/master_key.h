#pragma once

#include <string>

#include "state/settings.h"

namespace tavro {

// Finds the installation's master key: the first line of standard input (TAVRO_KEY_STDIN=1), else TAVRO_MASTER_KEY,
// else, in local mode, the user's keychain, where a key is created the first time a fresh data folder is used. An
// existing keychain item is never replaced.
std::string load_master_key(const Settings& settings);

}  // namespace tavro
