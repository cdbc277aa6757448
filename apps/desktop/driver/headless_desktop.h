#pragma once

#include <semaphore>
#include <string>
#include <vector>

#include "app/shell.h"
#include "app/tray.h"
#include "base/blocking_pool.h"
#include "base/json.h"
#include "base/stop_signals.h"
#include "net/http.h"

namespace tavro::desktop {

// A desktop without a screen: it counts the windows that are asked for and remembers what the tray would show. While
// its loop runs, the application is driven over HTTP:
//
//   POST /invoke/<command>   the body holds the arguments; 200 with the reply, or 400 with {"error": text}
//   GET  /tray               {"items": [{"id", "text", "enabled"}], "title", "opened"}
//   POST /tray/<id>          chooses that entry, or clicks the icon for the id "open"; 204
//   GET  /                   the page, with a script in front that gives it `window.tavro.invoke`
//   GET  /<file>             a file of the page
class HeadlessDesktop : public Shell, public Tray {
  public:
    // Must be made before any thread, because it blocks the signals that end the application. The arguments are those
    // of `main`, for a restart.
    explicit HeadlessDesktop(char** arguments);

    void run(App& app) override;
    void post(std::function<void()> work) override { main_thread_.post(std::move(work)); }
    void open_window() override { ++opened_; }
    // There is no clipboard without a screen.
    bool copy_text(const std::string&) override { return false; }
    void exit() override { exited_.release(); }
    void restart() override {
        restarting_ = true;
        exit();
    }

    void show(std::vector<TrayEntry> entries, Handlers handlers) override;
    void set_entry(const std::string& id, const std::string& text, bool enabled) override;
    void set_status(const std::string&, const std::string& mark) override { mark_ = mark; }

  private:
    // Waits for the command or the main thread.
    net::Response answer(App& app, const net::Request& request);
    // Both belong to the main thread.
    Json tray_json() const;
    void choose(const std::string& id);

    const StopSignals stop_signals_;
    char** const arguments_;

    std::counting_semaphore<> exited_{0};
    bool restarting_ = false;
    int opened_ = 0;
    std::vector<TrayEntry> entries_;
    Handlers handlers_;
    std::string mark_;
    // `run` shows the tray before anything is posted, and then leaves the members above to this thread.
    BlockingPool main_thread_{1};
};

}  // namespace tavro::desktop
