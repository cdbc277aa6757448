#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/browser_page.h"

namespace tavro {

// Is told once what is left to the person: the address that they must open themselves when no browser could be opened,
// and nothing when one was. This may come from another thread, and after the browser is back or nobody waits for it.
using LeftToPerson = std::function<void(const std::string& address)>;

// A browser that opens may keep the program running that opens it, so one that has not failed by then has opened.
inline constexpr std::chrono::seconds kTimeToOpen{2};

// The program through which this server opens something on the person's machine.
struct OpenCommand {
    std::string program = "open";
    // Only a server on the person's own machine can start their applications, and one that runs for tests must not.
    bool starts_applications = false;

    // Does not wait. The program gets `browser_environment`, and none of our descriptors. Gives the reason when it
    // could not be started.
    std::optional<std::string> start(const std::vector<std::string>& arguments) const;

    // Shows the folder in the person's file manager. False when that fails.
    bool show_folder(const std::string& folder) const;

    // The page must last until the person is done in their browser. That no browser opens is no failure, since the
    // person can still open the address.
    void show(const BrowserPage& page, const LeftToPerson& left) const;
};

}  // namespace tavro
