#pragma once

#include <functional>
#include <string>
#include <vector>

namespace tavro::desktop {

class App;

struct TrayEntry {
    std::string id;
    std::string text;
    bool enabled = true;
    bool after_separator = false;
};

// The icon in the menu bar and its menu. Every function belongs to the main thread, and so do the handlers.
class Tray {
  public:
    struct Handlers {
        // The icon was clicked, or "Open Tavro" chosen where icons take no clicks.
        std::function<void()> on_tray_click;
        std::function<void(const std::string& id)> on_tray_menu;
    };

    virtual ~Tray() = default;

    // Called once, before the other functions.
    virtual void show(std::vector<TrayEntry> entries, Handlers handlers) = 0;
    virtual void set_entry(const std::string& id, const std::string& text, bool enabled) = 0;
    // The mark stands beside the icon; the empty text removes it.
    virtual void set_status(const std::string& tooltip, const std::string& mark) = 0;
};

// Shows the icon with the application's menu, and connects the entries to their actions.
void show_tray(App& app);

}  // namespace tavro::desktop
