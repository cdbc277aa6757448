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

const Browser& browser_by_id(std::string_view id) {
    for (const auto& browser : kBrowsers)
        if (id == browser.id) return browser;
    throw Error("unknown browser");
}

Json installed_browsers(const Platform& platform) {
    Json entries = Json::array();
    for (const auto& browser : kBrowsers) {
        const auto place = platform.find_browser(browser);
        if (!place) continue;
        const auto icon = platform.browser_icon(*place);
        entries.push_back({{"id", browser.id},
                           {"name", browser.name},
                           {"icon", icon ? Json("data:image/png;base64," + base64(*icon)) : Json()}});
    }
    return entries;
}

}  // namespace tavro::desktop
