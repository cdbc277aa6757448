#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/browser_page.h"

namespace tavro {

// The program through which this server opens something on the person's machine.
struct OpenCommand {
    std::string program = "open";
    // Only a server on the person's own machine can start their applications, and one that runs for tests must not.
    bool starts_applications = false;

    // Does not wait. The program gets our environment without the keys and tokens, and none of our descriptors. Gives
    // the reason when it could not be started.
    std::optional<std::string> start(const std::vector<std::string>& arguments) const;

    // The page must last until the person is done in their browser. A browser that does not start is no failure:
    // whoever waits for the person gives up in time.
    void show(const BrowserPage& page) const;
};

}  // namespace tavro
