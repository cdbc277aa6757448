#pragma once

#include <string>
#include <vector>

#include "state/settings.h"

// What the program does. Its commands are for the default workspace, which none of them makes, and give the exit
// status.
namespace tavro {

// Without a command: starts the server and serves until SIGINT or SIGTERM; then requests under way and running jobs are
// finished. A start that cannot go on throws the Error that says why. (start.cpp)
void serve(const Settings& settings);

// `erase`: erases a person, and tells what is left for somebody to decide. 1 when nothing was erased because of a
// failure, 2 when the arguments make no sense, or the workspace does not open or is in use.
int erase(const Settings& settings, const std::vector<std::string>& arguments);

// `export-space`: writes a transfer file and prints the file's key. 1 when the export failed, 2 when the workspace does
// not open. A server may have it open meanwhile.
int export_space(const Settings& settings, const std::string& file);

// `go-back`: puts a copy into the workspace's place, while no server runs. 1 when the workspace stays as it was.
int go_back(const Settings& settings, const std::string& copy);

}  // namespace tavro
