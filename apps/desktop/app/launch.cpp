#include "app/launch.h"

#include "app/app.h"
#include "app/status.h"
#include "base/files.h"
#include "core/attempt.h"

namespace tavro::desktop {

namespace {

// It is a folder of its own, or a single file of that name.
bool workspace_exists(const Settings& settings) {
    const auto place = std::filesystem::path(settings.data_dir) / "ws" / settings.workspace;
    std::error_code missing;
    return std::filesystem::exists(place / "warehouse.db", missing) ||
           std::filesystem::exists(place.string() + ".db", missing);
}

void launch_engine(App& app, const std::stop_token& asked) {
    // Protection may be going on at this moment, and the outcome decides whether the server may start.
    if (app.protection.settled_status().is_protected) {
        // Whoever has locked meanwhile may also have unlocked again.
        if (!asked.stop_requested()) lock_and_stop(app);
        return;
    }
    const bool started = succeeds([&] { start_engine(app, std::nullopt, asked); });
    app.track(started ? "engine_start" : "engine_failed", started ? "ok" : "error");
    if (started) {
        app.flush_pending_events();
    } else {
        refresh_status(app);
    }
}

}  // namespace

void spawn_engine(App& app) {
    if (!app.engine.available()) return;
    if (app.protection.status().is_protected) return lock_and_stop(app);
    app.in_background([&app, asked = app.engine.next_stop()] { launch_engine(app, asked); });
}

bool start_stopped_engine(App& app) {
    const auto asked = app.engine.next_stop();
    if (!app.engine.while_stopped([] {})) return false;
    launch_engine(app, asked);
    return true;
}

void start_engine(App& app, const std::optional<std::string>& master_key, const std::stop_token& asked) {
    {
        // Reading the settings belongs to the start's turn: of several waiting starts the last must use the newest.
        const std::lock_guard turn(app.start_turn);
        app.engine.start(Settings::load(app.paths), master_key, asked);
    }
    // On a busy machine the first health check may come too late for the status to ask for the account.
    refresh_account(app);
    refresh_status(app);
}

bool open_copy(App& app, const std::stop_token& asked) {
    if (!app.protection.unlock_with_copy(asked)) return false;
    remove_if_present(app.paths.identity_file());
    app.flush_pending_events();
    return true;
}

void lock_and_stop(App& app) {
    // An unlock that ends between these steps finds its token raised, and so cannot undo the lock.
    app.engine.abandon_starts();
    app.protection.lock_now();
    app.engine.stop();
    refresh_status(app);
}

bool EngineOpener::open(const std::string& master_key, const std::stop_token& cancel) {
    // For a workspace that is not there the server begins a new one, with any key, which proves nothing.
    return workspace_exists(Settings::load(app_.paths)) && succeeds([&] { start_engine(app_, master_key, cancel); });
}

// The reason of a failure stands in the engine's status.
void EngineOpener::open_unprotected(const std::stop_token& cancel) {
    succeeds([&] { start_engine(app_, std::nullopt, cancel); });
}

}  // namespace tavro::desktop
