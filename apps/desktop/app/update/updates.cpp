#include "app/update/updates.h"

#include <fmt/format.h>

#include "app/app.h"
#include "app/update/feed.h"

namespace tavro::desktop {

namespace {

using namespace std::chrono_literals;

constexpr const char* kEntry = "update";
constexpr std::chrono::milliseconds kFirstCheck = 30s;
constexpr std::chrono::milliseconds kCheckPeriod = 6h;
// The restart's usage event gets this long to reach the server.
constexpr auto kEventTime = 400ms;
constexpr auto kCleaningTime = 3s;

}  // namespace

void Updates::start_loop() {
    const auto period = [next = kFirstCheck]() mutable { return std::exchange(next, kCheckPeriod); };
    loop_.emplace("updates", app_.stopping.token(), period, [this] { check_for_update(); });
}

void Updates::on_entry_chosen() {
    if (ready()) return restart();
    check_for_update();
}

std::optional<std::string> Updates::ready() const {
    const std::lock_guard lock(mutex_);
    return ready_;
}

void Updates::check_for_update() {
    if (!begin_check()) return;
    try {
        const auto installed = install_update(app_.config, app_.stopping.token());
        app_.track(installed ? "update_install" : "update_check", "ok");
        end_check(installed ? "Restart to move to version " + *installed
                            : fmt::format("✓ Up to date ({}) — check again", app_.config.version),
                  installed);
    } catch (const std::exception& error) {
        fmt::print(stderr, "[tavro] update failed: {}\n", error.what());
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

void Updates::end_check(std::string entry_text, std::optional<std::string> installed) {
    const std::lock_guard lock(mutex_);
    busy_ = false;
    ready_ = std::move(installed);
    app_.set_tray_entry(kEntry, std::move(entry_text), true);
    idle_.notify_all();
}

void Updates::wait_until_idle() {
    std::unique_lock lock(mutex_);
    idle_.wait_for(lock, kCleaningTime, [this] { return !busy_; });
}

void Updates::restart() {
    app_.track("update_restart", "ok");
    if (!sleep_for(app_.stopping.token(), kEventTime)) return;
    app_.stop();
    app_.shell.post([this] { app_.shell.restart(); });
}

}  // namespace tavro::desktop
