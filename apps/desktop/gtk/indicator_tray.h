#pragma once

#include <libayatana-appindicator/app-indicator.h>

#include <map>

#include "app/tray.h"
#include "gtk/owned.h"

namespace tavro::desktop {

// The tray as an application indicator. An indicator takes no clicks, so its menu begins with "Open Tavro".
class IndicatorTray : public Tray {
  public:
    void show(std::vector<TrayEntry> entries, Handlers handlers) override;
    void set_entry(const std::string& id, const std::string& text, bool enabled) override;
    void set_status(const std::string& tooltip, const std::string& mark) override;

  private:
    GtkWidget* new_menu(const std::vector<TrayEntry>& entries);
    static void on_open(GtkMenuItem* item, IndicatorTray* self);
    static void on_entry(GtkMenuItem* item, IndicatorTray* self);

    Handlers handlers_;
    Owned<AppIndicator> indicator_;
    // By the entries' ids. The menu owns the items.
    std::map<std::string, GtkMenuItem*> items_;
};

}  // namespace tavro::desktop
