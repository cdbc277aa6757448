#pragma once

#include <filesystem>
#include <string>
#include <vector>

// The browsers on the person's Mac that can load the companion extension.
namespace tavro {

std::vector<std::string> installed_browsers();

// Does not wait for it. Refuses a name that is no such browser, and a server that may not start applications.
void builder_open_browser(const std::string& name, bool at_extensions);

// Shows the folder in the Finder, and does not wait. False when the command for that may not or cannot be started.
bool builder_reveal(const std::filesystem::path& folder);

}  // namespace tavro
