#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
#include <vector>

#include "app/shell.h"
#include "app/tray.h"
#include "base/json.h"
#include "base/stop_signals.h"

namespace tavro::desktop {

// A desktop without a screen: it counts the windows that are asked for and remembers what the tray would show. While
// its loop runs, the application is driven over HTTP (routes.h).
class HeadlessDesktop : public Shell, public Tray {
  public:
    // Must be made before any thread, because it blocks the signals that end the application. The arguments are those
    // of `main`, for a restart.
    explicit HeadlessDesktop(char** arguments);

    void run(App& app) override;
    void post(std::function<void()> work) override;
    void open_window() override { ++opened_; }
    // There is no clipboard without a screen.
    bool copy_text(const std::string&) override { return false; }
    void exit() override { exiting_ = true; }
    void restart() override { exiting_ = restarting_ = true; }

    void show(std::vector<TrayEntry> entries, Handlers handlers) override;
    void set_entry(const std::string& id, const std::string& text, bool enabled) override;
    void set_status(const std::string&, const std::string& mark) override { mark_ = mark; }

    // Both belong to the main thread. The id "open" stands for a click on the icon.
    Json tray_json() const;
    void choose(const std::string& id);

  private:
    void run_posted_work();

    const StopSignals stop_signals_;
    char** const arguments_;

    std::mutex mutex_;
    std::condition_variable wake_;
    std::deque<std::function<void()>> posted_;

    bool exiting_ = false;
    bool restarting_ = false;
    int opened_ = 0;
    std::vector<TrayEntry> entries_;
    Handlers handlers_;
    std::string mark_;
};

}  // namespace tavro::desktop
