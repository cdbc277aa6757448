/*
 * Turns the state of the server, the account and the protection into one line of text and puts it
 * into the tray. refresh_status takes the engine's status, renews the account if the server runs,
 * and posts the finished line to the main thread, where the tray belongs.
 */
#include "app/status.h"

#include "app/app.h"
#include "base/json_view.h"
#include "core/attempt.h"

namespace tavro::desktop {

void refresh_account(App& app) {
    // The account is set after the answer has arrived, so a failed request leaves the stored one
    // untouched.
    succeeds([&] { app.account_status.set(app.engine.account("status")); });
}

void refresh_status(App& app) {
    const auto engine = app.engine.status();
    if (engine.running) refresh_account(app);
    const auto line = status_line(engine, app.account_status.get(), app.protection.must_stay_locked());
    // The line is captured by value, since the work runs after this function may have returned.
    app.shell.post([&app, line] {
        constexpr const char* kWarningMark = "⚠";
        app.tray.set_entry("status", line, false);
        app.tray.set_status(line, line.starts_with(kWarningMark) ? kWarningMark : "");
    });
}

// The order of the tests matters: a stopped engine on locked data shows "Locked" even if it also
// has a detail, and the account counts only once the engine runs.
std::string status_line(const EngineStatus& engine, const Json& account_status, bool locked) {
    const JsonView account(account_status);
    if (!engine.available) return "⚠ The engine is missing from this build";
    // Whoever starts an engine again that had stopped on protected data gets to the lock screen.
    if (!engine.running && locked) return "○ Locked: open the window";
    // The detail tells a failed engine from one that is still on its way up.
    if (!engine.running && !engine.detail.empty()) return "⚠ The engine stopped: open the window";
    if (!engine.running) return "◐ Starting…";
    if (!account.flag("signed_in")) return "○ Not signed in: open the window";
    if (account.text("relay") == "replaced") return "⚠ Another Mac took this account: restart to take it back";
    if (account.text("relay") == "connected") return "● Connected as " + account.text("email");
    return "◐ Connecting…";
}

}  // namespace tavro::desktop
