#pragma once

#include <string>

namespace tavro {

struct Settings;

// The command `go-back`: puts a copy into the place of the default workspace, while no server runs. Gives the exit
// status: 1 when the workspace stays as it was.
int go_back(const Settings& settings, const std::string& copy);

}  // namespace tavro
