/*
 * Runs the service on this machine's loopback address from the command line until a stop signal
 * comes. The options are checked first, then the service, its thread pool, the server and the
 * relay pings start in that order. An exception from any of these steps ends in main, which prints
 * its text and returns failure.
 */
#include <signal.h>

#include <iostream>
#include <span>

#include "base/error.h"
#include "base/stop_signals.h"
#include "base/text.h"
#include "base/ticker.h"
#include "net/server.h"
#include "stand_in/handlers.h"

namespace tavro::stand_in {
namespace {

constexpr const char* kUsage = "usage: tavro-stand-in --port N --state FOLDER [--account E-MAIL]";

using Options = std::map<std::string, std::string>;

Options read_options(std::span<char*> words) {
    Options options = {{"--port", ""}, {"--state", ""}, {"--account", "owner@stand-in.example"}};
    // Words are taken in pairs while the first is a known option. An unknown name or an option
    // without its value stays behind, and the leftover leads to the usage text.
    for (; words.size() >= 2 && options.contains(words[0]); words = words.subspan(2)) options[words[0]] = words[1];
    const auto port = parse_integer(options["--port"]).value_or(-1);
    if (!words.empty() || port < 0 || port > 65535 || options["--state"].empty() || options["--account"].empty())
        throw Error(kUsage);
    return options;
}

void serve(const Options& options) {
    ::signal(SIGPIPE, SIG_IGN);
    const StopSignals stop_signals;
    // The server and the pings refer to this object, so it is declared before them and destroyed
    // after them.
    StandIn service{StateFolder(options.at("--state")), options.at("--account")};
    BlockingPool pool;
    net::Server server({.address = "127.0.0.1", .port = options.at("--port")}, pool, [&](const net::Request&) {
        return net::Plan{.handle = [&](const net::Request& request) { return answer(service, request); }};
    });
    const Ticker pings(
        "relay pings", service.stop.token(), [] { return kPingPeriod; }, [&] { service.relays.ping_all(); });
    // The port is asked of the server because --port 0 lets the system choose one. The flush lets
    // a program that reads this through a pipe see it at once.
    std::cout << "http://127.0.0.1:" << server.port() << '\n' << kWarning << std::endl;

    stop_signals.wait();
    // Raised before the server stops, so that work watching this token, such as the pings, is
    // already told to end.
    service.stop.raise();
    server.stop();
}

}  // namespace
}  // namespace tavro::stand_in

int main(int count, char** arguments) {
    try {
        tavro::stand_in::serve(tavro::stand_in::read_options({arguments + 1, arguments + count}));
        return EXIT_SUCCESS;
    } catch (const std::exception& error) {
        std::cerr << error.what() << std::endl;
        return EXIT_FAILURE;
    }
}
