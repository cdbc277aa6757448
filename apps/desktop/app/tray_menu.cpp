/*
 * Builds the tray's menu and connects it to what the application does. A chosen entry is looked up
 * by its id in a table of actions and run in the background, while a click on the icon opens the
 * window directly.
 */
#include "app/app.h"
#include "app/status.h"
#include "core/attempt.h"

namespace tavro::desktop {

namespace {

// The ids tie the entries to other code: refresh_status rewrites "status", and the enabled ones
// must stand in kActions. Without an updater the update entry stays visible but cannot be chosen.
std::vector<TrayEntry> tray_entries(const Config& config) {
    const bool updates = config.has_updater();
    return {
        {.id = "version", .text = "Tavro " + config.version, .enabled = false},
        {.id = "status", .text = status_line({.available = true}, nullptr), .enabled = false},
        {.id = "log", .text = "Open the log", .after_separator = true},
        {.id = "signout", .text = "Sign out of Tavro"},
        {.id = "update", .text = updates ? "Check for an update" : "Updates: local version", .enabled = updates},
        {.id = "quit", .text = "Quit Tavro", .after_separator = true},
    };
}

void open_log(App& app) { app.track("menu_open_log", app.platform.open_file(app.engine.log_file()) ? "ok" : "error"); }

// The window opens after a failed sign-out too, so that the person sees the state that resulted.
void sign_out_and_show(App& app) {
    app.track("account_logout", succeeds([&] { sign_out(app); }) ? "ok" : "error");
    app.open_main_window();
}

// Each action runs on the pool, so that the menu and the window never wait for one.
constexpr std::pair<std::string_view, void (*)(App&)> kActions[] = {
    {"log", open_log},
    {"signout", sign_out_and_show},
    {"update", [](App& app) { app.updates.on_entry_chosen(); }},
    {"quit", [](App& app) { app.quit(); }},
};

void on_tray_menu(App& app, std::string_view chosen) {
    // The action is copied into the task, but the chosen id is not: it is a view that may end with
    // this call. An id without an action does nothing.
    for (const auto& [id, action] : kActions)
        if (id == chosen) app.in_background([&app, action] { action(app); });
}

void on_tray_click(App& app) {
    app.track("tray_click_open", "ok");
    app.open_main_window();
}

}  // namespace

// The handlers hold the application by reference, so it must outlive their last call.
void show_tray(App& app) {
    app.tray.show(tray_entries(app.config), {.on_tray_click = [&app] { on_tray_click(app); },
                                             .on_tray_menu = [&app](const std::string& id) { on_tray_menu(app, id); }});
}
}  // namespace tavro::desktop
