#pragma once

#include "state/settings.h"
#include "store/store.h"

namespace tavro {

// Opens the default workspace for a command of the program, and never makes one.
Store open_existing_workspace(const Settings& settings);

}  // namespace tavro
