#pragma once

#include <filesystem>
#include <map>
#include <mutex>
#include <string_view>

#include "app/platform.h"
#include "base/json.h"

namespace tavro::desktop {

// Fails for an id that is not in the table of supported browsers.
const Browser& browser_by_id(std::string_view id);

// The supported browsers on this machine. Safe to share between threads.
class InstalledBrowsers {
  public:
    explicit InstalledBrowsers(const Platform& platform) : platform_(platform) {}

    // Each with its `id`, its `name` and its `icon`, which is a data address or null.
    Json list();

  private:
    Json icon_of(const std::filesystem::path& browser);

    const Platform& platform_;
    // The lock is never held while a tool runs. Only icons that could be had are kept.
    std::mutex mutex_;
    std::map<std::filesystem::path, std::string> icons_;
};

}  // namespace tavro::desktop
