// The desktop application behind its driver, with the real server and a real keyring.

#include <algorithm>

#include "support/desktop.h"

#include "bench.h"
#include "support/eventually.h"

namespace tavro::bench {

namespace {

// core.json appears when the server is healthy. Asking `get_state` instead would measure the keyring's tool as well.
void wait_for_server(const test::DesktopSession& session) {
    if (!test::eventually([&] { return std::filesystem::exists(session.app_folder() / "core.json"); }))
        throw Error("the application did not start its server");
}

void add(Timing& total, const Timing& run) {
    const auto taken = run.milliseconds.front();
    total.milliseconds.insert(std::ranges::upper_bound(total.milliseconds, taken), taken);
    total.seconds += run.seconds;
}

void measure_launch_and_quit(const test::DesktopSession& session, const Environment& environment) {
    Timing launches, quits;
    for (int run = 0; run < 10; ++run) {
        std::optional<test::Driver> app;
        add(launches, repeat(1, [&] {
                app.emplace(environment);
                wait_for_server(session);
            }));
        add(quits, repeat(1, [&] { app->stop(); }));
    }
    print_row("launch to a healthy server", launches);
    print_row("quit", quits);
}

}  // namespace

void measure_desktop() {
    const test::DesktopSession session;
    // The tools of the tests' session are scripts around the real ones, and would be measured with them.
    const auto environment = session.environment({{"PATH", "/usr/bin:/bin"}});
    {
        test::Driver app(environment);
        wait_for_server(session);
        const auto extensions = http_request("POST", "/invoke/extensions", "", R"({"action":"list"})");
        print_row("a forwarded command", load(app.port(), extensions, 1, 2s));
        print_row("get_state", load(app.port(), http_request("POST", "/invoke/get_state", "", "{}"), 1, 2s));
        print_memory("memory of the driver", app.process().pid(), "VmRSS");
    }
    measure_launch_and_quit(session, environment);
}

}  // namespace tavro::bench
