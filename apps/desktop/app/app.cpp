#include "app/app.h"

#include <fmt/format.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "app/command.h"
#include "app/launch.h"
#include "app/status.h"
#include "base/platform.h"
#include "base/text.h"
#include "core/account_vault.h"
#include "core/attempt.h"
#include "core/key_stores.h"

namespace tavro::desktop {

namespace {

constexpr auto kStatusPeriod = std::chrono::seconds(2);

// Nobody can set this clock, so the wait after wrong recovery keys lasts as long as it should.
std::uint64_t steady_seconds() {
    const auto time = std::chrono::steady_clock::now().time_since_epoch();
    return static_cast<std::uint64_t>(std::chrono::floor<std::chrono::seconds>(time).count());
}

// The protection keeps the data folder and the workspace of this moment for the whole run.
KeyProtection::Parts protection_parts(App& app) {
    const auto settings = Settings::load(app.paths);
    return {.vault = std::make_unique<AccountVault>(slug_for(app.paths.root, settings.workspace),
                                                    std::make_unique<CoreShareService>(app.engine), protected_item(),
                                                    slug_item()),
            .plain_store = plain_item(),
            .opener = std::make_unique<EngineOpener>(app),
            .folder = settings.data_dir,
            .workspace = settings.workspace,
            .clock = steady_seconds};
}

// True on the first run, which leaves the settings file behind so that the next run is not taken for one.
bool note_first_run(const Paths& paths) {
    std::error_code missing;
    if (std::filesystem::is_regular_file(paths.settings_file(), missing)) return false;
    // A folder that takes no file also fails the server's start, which tells the person.
    succeeds([&] { Settings::load(paths).save(paths); });
    return true;
}

Reply run_command(App& app, std::string_view name, std::string_view arguments) {
    try {
        return {true, json_text(invoke_dispatch(app, name, arguments))};
    } catch (const std::exception& error) {
        return {false, clean_utf8(error.what())};
    }
}

}  // namespace

App::App(Config config, Shell& shell, Tray& tray)
    : config(std::move(config)),
      shell(shell),
      tray(tray),
      paths(Paths::resolve()),
      engine(paths.root, find_core_executable()),
      protection(protection_parts(*this)) {}

void App::setup() {
    BrowserPage::remove_abandoned();
    show_tray(*this);
    const bool first_run = note_first_run(paths);
    refresh_status(*this);
    spawn_engine(*this);
    status_loop_.emplace(
        "status", stopping.token(), [] { return kStatusPeriod; }, [this] { refresh_status(*this); });
    if (config.has_updater()) updates.start_loop();
    const bool locked = protection.must_stay_locked();
    // An earlier run may have ended while the key was on its way into the vault or out of it.
    if (locked) in_background([this, asked = engine.next_stop()] { open_copy(*this, asked); });
    // Only the window can unlock the key.
    if (first_run || locked) open_main_window();
}

void App::invoke(std::string name, std::string arguments, std::function<void(Reply)> answer) {
    in_background([this, name = std::move(name), arguments = std::move(arguments), answer = std::move(answer)] {
        answer(run_command(*this, name, arguments));
    });
}

void App::in_background(std::function<void()> work) {
    pool_.post([work = std::move(work)] {
        try {
            work();
        } catch (const std::exception& error) {
            fmt::print(stderr, "[tavro] {}\n", error.what());
        }
    });
}

void App::open_main_window() {
    shell.post([this] { shell.open_window(); });
}

void App::set_tray_entry(std::string id, std::string text, bool enabled) {
    shell.post([this, id = std::move(id), text = std::move(text), enabled] { tray.set_entry(id, text, enabled); });
}

void App::track(std::string action, std::string outcome) {
    constexpr std::size_t kMostPending = 50;
    event_thread_.post([this, event = Json{{"action", std::move(action)}, {"outcome", std::move(outcome)}}] {
        if (!deliver(event) && pending_events_.size() < kMostPending) pending_events_.push_back(event);
    });
}

void App::flush_pending_events() {
    event_thread_.post([this] {
        for (const auto& event : std::exchange(pending_events_, {})) deliver(event);
    });
}

bool App::deliver(const Json& event) {
    return succeeds([&] { engine.local("POST", "/local/track", event); });
}

void App::stop() {
    stopping.raise();
    shown_pages.stop();
    engine.close();
    updates.finish();
}

void App::quit() {
    shell.post([this] { shell.exit(); });
}

void run_app(Config config, Shell& shell, Tray& tray) {
    // The master key passes through this program. The desktop's services must find it under `/proc`, so its memory is
    // not guarded as the server's is.
    platform::write_no_core();
    // A child that ends before it has read its input must not end the application.
    std::signal(SIGPIPE, SIG_IGN);
    App app(std::move(config), shell, tray);
    shell.run(app);
    app.stop();
    std::fflush(nullptr);
    std::_Exit(EXIT_SUCCESS);
}

}  // namespace tavro::desktop
