#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/browser_page.h"

namespace tavro::desktop {

class Shell;

// A browser that can load the companion extension.
struct Browser {
    const char* id;
    const char* name;
    const char* bundle;   // on macOS
    const char* program;  // on Linux, also the name of its icon; null where it has none
    const char* extensions_page;
};

// What the application asks of the person's desktop, as each system's own tools do it. No entry throws, and none
// tells why it failed. All of them wait for other programs, so they do not belong on the main thread.
struct Platform {
    // Hands a file, a folder or a mail address to the program that the person uses for it.
    bool (*open)(const std::string& target);
    bool (*open_page)(const BrowserPage& page);
    bool (*copy_text)(Shell& shell, const std::string& text);
    // Absent when the browser is not installed. The two entries below take the place that this one gave.
    std::optional<std::filesystem::path> (*find_browser)(const Browser& browser);
    bool (*open_in_browser)(const std::filesystem::path& browser, const std::string& address);
    // The bytes of a PNG image of at most 64 pixels.
    std::optional<std::string> (*browser_icon)(const std::filesystem::path& browser);

    // The opener would take a relative path such as "-a" or "x:y" for an option or an address.
    bool open_file(const std::filesystem::path& file) const { return open(file.is_absolute() ? file : "." / file); }
};

extern const Platform kLinuxPlatform;
extern const Platform kMacPlatform;

inline const Platform& this_platform() {
#ifdef __APPLE__
    return kMacPlatform;
#else
    return kLinuxPlatform;
#endif
}

}  // namespace tavro::desktop
