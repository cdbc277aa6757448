#pragma once

#include "base/process.h"

// What the programs of a person's desktop need to find in their environment.
namespace tavro {

// Whether a Linux program with this environment can open a window.
bool has_screen(const Environment& environment);

// Those variables that make up the person's session: their home, path and language, the screen, the session bus, the
// desktop and its toolkits.
Environment session_variables(const Environment& environment);

// For a browser, and whatever else is started for the person: of our own environment the session and the proxies. All
// else stays here, since it may be a key or a token.
Environment browser_environment();

}  // namespace tavro
