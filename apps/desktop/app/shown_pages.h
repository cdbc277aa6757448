#pragma once

#include <chrono>
#include <deque>
#include <memory>
#include <mutex>
#include <string>

#include "app/platform.h"
#include "base/browser_page.h"

namespace tavro::desktop {

// Sends the person's browser to web addresses, and keeps each page for it until it has surely been read. Safe to share
// between threads.
class ShownPages {
  public:
    explicit ShownPages(const Platform& platform) : platform_(platform) {}

    // False when the browser could not be opened.
    bool show(const std::string& address);
    void remove_read();
    // To be called before the application ends. It waits for no opener.
    void remove_all();

  private:
    struct Shown {
        std::shared_ptr<const BrowserPage> page;
        std::chrono::steady_clock::time_point since;
    };

    const Platform& platform_;
    std::mutex mutex_;
    std::deque<Shown> pages_;  // the oldest first
};

}  // namespace tavro::desktop
