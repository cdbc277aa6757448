#pragma once

#include <string>

namespace tavro::desktop {

class App;

// Shows the tray icon with its menu, and connects the entries to their actions. For the main thread.
void show_tray(App& app);

// Writes the line into the menu and the tooltip, and a warning mark beside the icon when it reports trouble. For any
// thread.
void show_status_line(App& app, std::string line);

}  // namespace tavro::desktop
