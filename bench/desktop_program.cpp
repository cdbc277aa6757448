// The desktop application's real program on a virtual screen, and its MCP bundle.

#include <fstream>

#include "base/env.h"
#include "base/text.h"
#include "bench.h"
#include "support/desktop.h"
#include "support/eventually.h"
#include "support/programs.h"

namespace tavro::bench {

namespace {

// Lets a program clean up, where Child alone would kill it.
struct Running : Child {
    using Child::Child;
    ~Running() {
        terminate();
        wait();
    }
};

void wait_until(const std::function<bool()>& condition, std::string_view what) {
    if (!test::eventually(condition)) throw Error(fmt::format("waited in vain for {}", what));
}

// The proportional set size: pages that are shared count in part.
void print_share_of_memory(std::string_view what, pid_t pid) {
    std::ifstream rollup(fmt::format("/proc/{}/smaps_rollup", pid));
    double kilobytes = 0;
    for (std::string word; rollup >> word && word != "Pss:";) {
    }
    rollup >> kilobytes;
    fmt::print("{:<52} {:>9.1f} MB\n", what, kilobytes / 1024);
}

// The script's standard streams are named pipes, so that one message follows the answer of the last.
void measure_bundle(const test::DesktopSession& session) {
    const std::string input = session.home() / "input", output = session.home() / "output";
    run_process({"mkfifo", input, output});
    const Running script({.arguments = {"sh", "-c", R"(exec node "$0" <"$1" >"$2")",
                                        test::source_file("apps/desktop/bridge/server/index.js"), input, output},
                          .environment = session.environment({{"PATH", env_or("PATH", "")}})});
    std::ofstream messages(input);
    std::ifstream answers(output);
    const auto message = tool_message("sql_query", {{"sql", "SELECT 1"}, {"why", "a measurement"}});
    const auto call = [&] {
        messages << message << std::endl;
        std::string answer;
        std::getline(answers, answer);
        if (answer.find("structuredContent") == std::string::npos) throw Error("the bundle answered: " + answer);
    };
    call();
    print_row("sql_query through the bundle", repeat(2s, call));
}

}  // namespace

void measure_desktop_program() {
    const test::DesktopSession session;
    const auto number = session.home() / "display";
    const Running screen({.arguments = {"sh", "-c", R"(exec Xvfb -displayfd 1 -nolisten tcp >"$0")", number}});
    wait_until([&] { return exists(number) && read_file(number).ends_with('\n'); }, "the screen");

    // With a settings file it is no first run, and the window stays closed.
    create_directories(session.app_folder());
    write_file(session.app_folder() / "settings.json", "{}");
    const auto display = fmt::format(":{}", trim(read_file(number)));
    const Running app({.arguments = {test::built_file("tavro-data-app")},
                       .environment = session.environment({{"DISPLAY", display}})});
    wait_until([&] { return exists(session.app_folder() / "core.json"); }, "the application's server");
    measure_bundle(session);
    print_share_of_memory("memory of the application without a window", app.pid());
}

}  // namespace tavro::bench
