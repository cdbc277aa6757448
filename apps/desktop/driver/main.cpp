// tavro-desktop-driver: the desktop application without a window, for tests. Anybody on this machine can run its
// commands, so it is never packaged. Its first line of output is its address.

#include <sys/stat.h>

#include <cstdlib>
#include <exception>
#include <iostream>
#include <span>

#include "app/app.h"
#include "base/error.h"
#include "driver/headless_desktop.h"

namespace tavro::desktop {
namespace {

constexpr const char* kUsage = "usage: tavro-desktop-driver [--update-feed ADDRESS] [--update-key TEXT]";

Config driver_config(std::span<char*> words) {
    Config config = build_config();
    config.pack_bundle = pack_bundle_in_checkout;
    for (; !words.empty(); words = words.subspan(2)) {
        const std::string_view option = words[0];
        if (words.size() < 2 || (option != "--update-feed" && option != "--update-key")) throw Error(kUsage);
        (option == "--update-feed" ? config.update_feed : config.update_key) = words[1];
    }
    return config;
}

}  // namespace
}  // namespace tavro::desktop

int main(int count, char** arguments) {
    using namespace tavro::desktop;
    ::umask(077);  // as the real program does
    try {
        HeadlessDesktop desktop(arguments);
        run_app(driver_config({arguments + 1, arguments + count}), desktop, desktop);
    } catch (const std::exception& error) {
        std::cerr << "error starting Tavro: " << error.what() << std::endl;
        return EXIT_FAILURE;
    }
}
