#include <spdlog/spdlog.h>
#include <sys/stat.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <functional>
#include <iostream>
#include <string_view>

#include "base/platform.h"
#include "link/vault_unlock.h"
#include "server/erase_command.h"
#include "server/export_command.h"
#include "server/start.h"
#include "state/settings.h"

namespace {

// How a start that could not go on ends; the desktop application shows the message.
constexpr int kRefusedStart = 101;

// The desktop application hears the bare address, and shows it to the person.
void ask_to_open(int application, const std::string& address) {
    if (address.empty()) return;
    if (application >= 0) {
        ::dprintf(application, "%s\n", address.c_str());
    } else {
        std::cerr << "No browser could be opened. Open this address in one on this machine: " << address << std::endl;
    }
}

int unlock_vault(const tavro::Settings& settings, const char* slug) {
    std::signal(SIGPIPE, SIG_IGN);
    const auto outcome = tavro::vault_unlock(settings.account_service, settings.open, slug,
                                             std::bind_front(ask_to_open, settings.ready_descriptor));
    (outcome.status == tavro::UnlockOutcome::unlocked ? std::cout : std::cerr) << outcome.text << std::endl;
    return outcome.status;
}

}  // namespace

int main(int count, char** arguments) {
    tavro::platform::guard_memory();
    // Whatever this program writes is its user's alone.
    ::umask(077);
    // The log goes to standard output, from which other programs read a command's key or share. A server turns it on.
    spdlog::set_level(spdlog::level::off);
    const tavro::Settings settings(tavro::own_environment());
    // Anything but these commands starts the server.
    const std::string_view command = count > 1 ? arguments[1] : "";
    if (command == "export-space")
        return tavro::export_space(settings, count > 2 ? arguments[2] : "tavro-space.export");
    if (command == "erase") return tavro::erase(settings, {arguments + 2, arguments + count});
    if (command == "vault-unlock") return unlock_vault(settings, count > 2 ? arguments[2] : "");
    try {
        tavro::serve(settings);
        return EXIT_SUCCESS;
    } catch (const std::exception& error) {
        std::cerr << error.what() << std::endl;
        return kRefusedStart;
    }
}
