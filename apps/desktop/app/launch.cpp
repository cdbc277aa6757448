#include "app/launch.h"

#include "app/app.h"
#include "app/status.h"
#include "core/attempt.h"

namespace tavro::desktop {

namespace {

bool unlock_and_start(App& app, const std::stop_token& asked) {
    const auto unlocked = app.protection.unlock_touch(asked);
    if (const auto* key = std::get_if<std::string>(&unlocked)) return succeeds([&] { start_engine(app, *key, asked); });
    // The window will say "locked", so the server of before the restart must not go on serving.
    if (!asked.stop_requested()) lock_and_stop(app);
    return false;
}

void launch_engine(App& app, const std::stop_token& asked) {
    // Protection may be going on or off at this moment, and the outcome decides where the server gets its key.
    const bool is_protected = app.protection.settled_status().is_protected;
    const bool started =
        is_protected ? unlock_and_start(app, asked) : succeeds([&] { start_engine(app, std::nullopt, asked); });
    app.track(started ? "engine_start" : "engine_failed", started ? "ok" : "error");
    if (started) {
        app.events.flush_pending_events();
    } else {
        refresh_status(app);
    }
}

}  // namespace

void spawn_engine(App& app) {
    if (!app.engine.available()) return;
    const auto asked = app.engine.next_stop();
    if (app.protection.must_stay_locked()) return;
    app.in_background([&app, asked] { launch_engine(app, asked); });
}

void start_engine(App& app, const std::optional<std::string>& master_key, const std::stop_token& asked) {
    {
        // Reading the settings belongs to the start's turn: of several waiting starts the last must use the newest.
        const std::lock_guard turn(app.start_turn);
        const auto settings = Settings::load(app.paths);
        master_key ? app.engine.start_with_key(settings, *master_key, asked) : app.engine.start(settings, asked);
    }
    refresh_status(app);
}

void lock_and_stop(App& app) {
    // An unlock that ends between these steps finds its token raised, and so cannot undo the lock.
    app.engine.abandon_starts();
    app.protection.lock_now();
    app.engine.stop();
    refresh_status(app);
}

bool EngineOpener::open(const std::string& master_key, const std::stop_token& cancel) {
    return succeeds([&] { start_engine(app_, master_key, cancel); });
}

// The reason of a failure stands in the engine's status.
void EngineOpener::open_unprotected(const std::stop_token& cancel) {
    succeeds([&] { start_engine(app_, std::nullopt, cancel); });
}

}  // namespace tavro::desktop
