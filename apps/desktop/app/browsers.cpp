/*
 * Keeps the table of supported browsers and lists those that the platform finds on this machine.
 * Each listing looks for the browsers anew, but an icon that was read once is kept under the
 * browser's place and shared between threads behind a mutex.
 */
#include "app/browsers.h"

#include "base/crypto.h"
#include "base/error.h"

namespace tavro::desktop {

namespace {

constexpr Browser kBrowsers[] = {
    {"chrome", "Google Chrome", "Google Chrome.app", "google-chrome", "chrome://extensions"},
    {"arc", "Arc", "Arc.app", nullptr, "arc://extensions"},
    {"dia", "Dia", "Dia.app", nullptr, "chrome://extensions"},
    {"brave", "Brave", "Brave Browser.app", "brave-browser", "brave://extensions"},
    {"edge", "Microsoft Edge", "Microsoft Edge.app", "microsoft-edge", "edge://extensions"},
    {"vivaldi", "Vivaldi", "Vivaldi.app", "vivaldi", "vivaldi://extensions"},
    {"opera", "Opera", "Opera.app", "opera", "opera://extensions"},
    {"chromium", "Chromium", "Chromium.app", "chromium", "chrome://extensions"},
    {"comet", "Comet", "Comet.app", nullptr, "chrome://extensions"},
};

}  // namespace

// The reference points into the constant table, so it stays valid for the whole run.
const Browser& browser_by_id(std::string_view id) {
    for (const auto& browser : kBrowsers)
        if (id == browser.id) return browser;
    throw Error("unknown browser");
}

Json InstalledBrowsers::list() {
    Json entries = Json::array();
    for (const auto& browser : kBrowsers)
        if (const auto place = platform_.find_browser(browser))
            entries.push_back({{"id", browser.id}, {"name", browser.name}, {"icon", icon_of(*place)}});
    return entries;
}

Json InstalledBrowsers::icon_of(const std::filesystem::path& browser) {
    {
        const std::lock_guard lock(mutex_);
        if (const auto known = icons_.find(browser); known != icons_.end()) return known->second;
    }
    const auto image = platform_.browser_icon(browser);
    if (!image) return nullptr;
    // Two threads may both have missed the icon and read it at the same time. `emplace` then keeps
    // the entry that came first, and both return that one.
    const std::lock_guard lock(mutex_);
    return icons_.emplace(browser, "data:image/png;base64," + base64(*image)).first->second;
}

}  // namespace tavro::desktop
