#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "link/browser.h"

// The browsers on the person's Mac that can load the companion extension.
namespace tavro {

// Those of everybody and those below the person's home.
std::vector<std::string> installed_browsers(std::string_view home);

// Does not wait for it. Refuses a name that is no such browser, and a server that may not start applications.
void builder_open_browser(const OpenCommand& open, const std::string& name, bool at_extensions);

}  // namespace tavro
