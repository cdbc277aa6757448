// tavro-data-app: the menu-bar application that runs the local server and installs the bridge into Claude Desktop.
// With `--show-window` it opens its window at once, also when it would stay in the tray.

#include <fmt/format.h>
#include <sys/stat.h>

#include "app/app.h"
#include "gtk/gtk_shell.h"
#include "gtk/indicator_tray.h"

int main(int argc, char** argv) try {
    using namespace tavro::desktop;

    // Whatever this program writes is its user's alone.
    ::umask(077);
    GtkShell shell(argv);
    if (shell.hand_over_to_running_instance()) return 0;
    shell.connect_to_display();
    if (argc > 1 && std::string_view(argv[1]) == "--show-window") shell.post([&shell] { shell.open_window(); });

    Config config = build_config();
#ifndef TAVRO_RELEASE
    config.pack_bundle = pack_bundle_in_checkout;
#endif
    IndicatorTray tray;
    run_app(std::move(config), shell, tray);
} catch (const std::exception& error) {
    fmt::print(stderr, "error starting Tavro: {}\n", error.what());
    return 1;
}
