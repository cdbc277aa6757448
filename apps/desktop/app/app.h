#pragma once

#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "app/browsers.h"
#include "app/config.h"
#include "app/shell.h"
#include "app/tray.h"
#include "app/update/updates.h"
#include "base/blocking_pool.h"
#include "base/cancel.h"
#include "base/json.h"
#include "base/ticker.h"
#include "core/engine.h"
#include "core/key_protection.h"
#include "core/paths.h"

namespace tavro::desktop {

// One value that several threads share.
template <typename Value>
class Cell {
  public:
    Value get() const {
        const std::lock_guard lock(mutex_);
        return value_;
    }
    void set(Value value) {
        const std::lock_guard lock(mutex_);
        value_ = std::move(value);
    }

  private:
    mutable std::mutex mutex_;
    Value value_;
};

// How a command ended: with the JSON text of its value, or with a sentence for the person. The window never reads that
// sentence, so a refusal that it must act on is a value.
struct Reply {
    bool ok;
    std::string text;
};

// The application without its desktop: it owns everything that commands, tray and background work share. Every function
// but `setup` may be called from any thread.
class App {
  public:
    // Writes to the application folder, so a second instance of the program must not get here.
    App(Config config, Shell& shell, Tray& tray);

    // Shows the tray, starts the server and the loops, and opens the window on a first run or while the key is locked.
    void setup();
    // Returns at once. The command runs on the pool, and so does `answer`.
    void invoke(std::string name, std::string arguments, std::function<void(Reply)> answer);
    // Runs work that may wait on the pool. A failure is written to standard error.
    void in_background(std::function<void()> work);

    void open_main_window();
    void set_tray_entry(std::string id, std::string text, bool enabled);
    // Reports a usage event to the server without waiting. One that cannot be delivered is held for the next flush;
    // with 50 held, it is dropped.
    void track(std::string action, std::string outcome);
    // Tries each held event once more.
    void flush_pending_events();

    // Raises `stopping`, stops the server for good and installs an update that is ready. It waits for no command.
    void stop();
    // Makes the shell's loop end, after which `run_app` stops the application.
    void quit();

    const Config config;
    Shell& shell;
    Tray& tray;
    const Paths paths;
    CancelFlag stopping;
    Engine engine;
    KeyProtection protection;
    // Held by `start_engine`.
    std::mutex start_turn;
    // The server's last answer about the account; null until the first.
    Cell<Json> account_status;
    const Platform& platform = this_platform();
    InstalledBrowsers browsers{platform};
    Updates updates{*this};
    // Keeps the pages that a browser still reads. A stop waits until they are gone.
    BlockingPool shown_pages;

  private:
    bool deliver(const Json& event);

    BlockingPool pool_;
    std::optional<Ticker> status_loop_;
    // Events are delivered one after the other, in their order. Only their thread uses the held ones.
    std::vector<Json> pending_events_;
    BlockingPool event_thread_{1};
};

// Builds the application, runs the shell's loop, stops the server and ends the process with status 0. The App is never
// destroyed, because a command may still be waiting for a person.
[[noreturn]] void run_app(Config config, Shell& shell, Tray& tray);

}  // namespace tavro::desktop
