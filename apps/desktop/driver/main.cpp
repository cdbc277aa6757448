// tavro-desktop-driver: the desktop application without a window, for tests. Anybody on this machine can run its
// commands, so it is never packaged. Its first line of output is its address.

#include <cstdlib>
#include <exception>
#include <iostream>

#include "app/app.h"
#include "driver/headless_desktop.h"

int main(int, char** arguments) {
    using namespace tavro::desktop;
    try {
        HeadlessDesktop desktop(arguments);
        run_app(build_config(), desktop, desktop);
    } catch (const std::exception& error) {
        std::cerr << "error starting Tavro: " << error.what() << std::endl;
        return EXIT_FAILURE;
    }
}
