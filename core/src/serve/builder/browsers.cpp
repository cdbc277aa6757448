/*
 * Finds which of a fixed list of browsers are installed on a Mac, and starts one of them, on its
 * extensions page if wanted. Both use the same list, so a name that reaches the start command is
 * one of these.
 */
#include "builder/browsers.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>

#include "base/error.h"

namespace tavro {

namespace {

constexpr std::string_view kBrowsers[] = {"Google Chrome",  "Dia",      "Brave Browser", "Arc",
                                          "Microsoft Edge", "Chromium", "Vivaldi",       "Opera"};

bool is_installed_below(std::string_view folder, std::string_view browser) {
    // Taking the error code keeps `exists` from throwing: a folder that cannot be read counts as
    // one without the browser.
    std::error_code unreadable;
    return std::filesystem::exists(fmt::format("{}/Applications/{}.app", folder, browser), unreadable);
}

}  // namespace

std::vector<std::string> installed_browsers(std::string_view home) {
    std::vector<std::string> installed;
    for (const auto browser : kBrowsers) {
        // An empty folder gives `/Applications/Arc.app`, a home `/Users/me` gives
        // `/Users/me/Applications/Arc.app`.
        if (is_installed_below("", browser) || is_installed_below(home, browser)) installed.emplace_back(browser);
    }
    return installed;
}

void builder_open_browser(const OpenCommand& open, const std::string& name, bool at_extensions) {
    if (std::ranges::count(kBrowsers, name) == 0) throw Error("`name`: one of the browsers the screen lists");
    if (!open.starts_applications) throw Error("this server cannot open your browser: open it yourself");
    std::vector<std::string> arguments = {"-a", name};
    if (at_extensions) arguments.emplace_back("chrome://extensions");
    if (const auto failure = open.start(arguments)) throw Error(fmt::format("could not open {}: {}", name, *failure));
}

}  // namespace tavro
