#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>
#include <string>

#include "app/update/feed.h"
#include "base/ticker.h"

namespace tavro::desktop {

class App;

// When the application looks for an update, and what the tray's entry "update" tells of it. Safe to share between
// threads.
class Updates {
  public:
    explicit Updates(App& app) : app_(app) {}

    // Checks after 30 seconds and then every 6 hours, until the application stops.
    void start_loop();
    // The tray's entry was chosen: restarts into an installed update, else checks for one. It blocks.
    void on_entry_chosen();
    // The version of an update that waits for the application's end.
    std::optional<std::string> ready() const;
    // For the application's end, once its server has stopped: puts an update that is ready in the installation's place,
    // and gives a check that the stop has cut the time to remove its files.
    void finish();

  private:
    // Does nothing while another check runs, or once an update is ready.
    void check_for_update();
    bool begin_check();
    void end_check(std::string entry_text, std::optional<Update> fetched = std::nullopt);
    void restart();

    App& app_;
    mutable std::mutex mutex_;
    std::condition_variable idle_;
    bool busy_ = false;
    std::optional<Update> ready_;
    std::optional<Ticker> loop_;
};

}  // namespace tavro::desktop
