#pragma once

#include <string>
#include <vector>

namespace tavro {

struct Settings;

// The command `erase`: erases a person from the default workspace and tells what is left for somebody to decide. Gives
// the exit status: 1 when nothing was erased because of a failure, 2 when the arguments make no sense, or the workspace
// does not open or is in use.
int erase(const Settings& settings, const std::vector<std::string>& arguments);

}  // namespace tavro
