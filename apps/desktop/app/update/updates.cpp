/*
 * Runs update checks from two sides, the periodic loop and the tray entry, and holds a fetched
 * update until the application ends. `busy_` and `ready_` share one mutex, which is held for the
 * changes of state but not during the download. A check goes from `begin_check` through
 * `fetch_update` to `end_check`; `finish` then swaps the installation.
 */
#include "app/update/updates.h"

#include <fmt/format.h>

#include "app/app.h"

namespace tavro::desktop {

namespace {

using namespace std::chrono_literals;

constexpr const char* kEntry = "update";
constexpr std::chrono::milliseconds kFirstCheck = 30s;
constexpr std::chrono::milliseconds kCheckPeriod = 6h;
// The restart's usage event gets this long to reach the server.
constexpr auto kEventTime = 400ms;
constexpr auto kCleaningTime = 3s;

void report_failure(const std::exception& error) { fmt::print(stderr, "[tavro] update failed: {}\n", error.what()); }

}  // namespace

void Updates::start_loop() {
    // The first call gives 30 seconds and stores 6 hours for all later ones.
    const auto period = [next = kFirstCheck]() mutable { return std::exchange(next, kCheckPeriod); };
    loop_.emplace("updates", app_.stopping.token(), period, [this] { check_for_update(); });
}

void Updates::on_entry_chosen() {
    if (ready()) return restart();
    check_for_update();
}

std::optional<std::string> Updates::ready() const {
    const std::lock_guard lock(mutex_);
    return ready_ ? std::optional(ready_->version) : std::nullopt;
}

// Once `begin_check` has returned true, each path must reach `end_check`. Otherwise `busy_` would
// stay set and no later check would start.
void Updates::check_for_update() {
    if (!begin_check()) return;
    try {
        auto update = fetch_update(app_.config, app_.stopping.token());
        app_.track(update ? "update_install" : "update_check", "ok");
        auto entry_text = update ? "Restart to move to version " + update->version
                                 : fmt::format("✓ Up to date ({}) — check again", app_.config.version);
        end_check(std::move(entry_text), std::move(update));
    } catch (const std::exception& error) {
        report_failure(error);
        app_.track("update_check", "error");
        end_check("Update failed — try again");
    }
}

// The entry changes under the lock, so that whoever chooses it finds the state that it shows.
bool Updates::begin_check() {
    const std::lock_guard lock(mutex_);
    if (busy_ || ready_) return false;
    app_.set_tray_entry(kEntry, "Checking for an update…", false);
    busy_ = true;
    return true;
}

void Updates::end_check(std::string entry_text, std::optional<Update> fetched) {
    const std::lock_guard lock(mutex_);
    busy_ = false;
    // A failed check stores nothing here, which loses no update: `begin_check` refuses to start
    // while one is ready.
    ready_ = std::move(fetched);
    app_.set_tray_entry(kEntry, std::move(entry_text), true);
    idle_.notify_all();
}

void Updates::finish() {
    std::unique_lock lock(mutex_);
    // The wait releases the lock, so a running check can still enter `end_check`. If the time runs
    // out, `ready_` is empty and nothing is swapped.
    idle_.wait_for(lock, kCleaningTime, [this] { return !busy_; });
    // Taking the update out makes a second call do nothing. Its work folder is removed when this
    // local goes, also after a failed swap.
    const auto update = std::exchange(ready_, std::nullopt);
    if (!update) return;
    try {
        update->installation->swap();
    } catch (const std::exception& error) {
        report_failure(error);
    }
}

void Updates::restart() {
    app_.track("update_restart", "ok");
    // The wait comes before `stop`, while the event can still be delivered.
    if (!sleep_for(app_.stopping.token(), kEventTime)) return;
    app_.stop();
    app_.shell.post([this] { app_.shell.restart(); });
}

}  // namespace tavro::desktop
