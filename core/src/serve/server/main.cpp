#include <spdlog/spdlog.h>
#include <sys/stat.h>

#include <cstdlib>
#include <exception>
#include <iostream>
#include <string_view>

#include "base/platform.h"
#include "server/commands.h"
#include "server/master_key.h"
#include "state/settings.h"

namespace {

// How a start that could not go on ends; the desktop application shows the message.
constexpr int kRefusedStart = 101;

int unlock_vault(const tavro::Settings& settings, const char* slug) {
    const auto outcome = tavro::ask_for_key_share(settings, slug);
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
    if (command == "go-back") return tavro::go_back(settings, count > 2 ? arguments[2] : "");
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
