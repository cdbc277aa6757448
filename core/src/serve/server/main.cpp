#include <csignal>
#include <cstdlib>
#include <exception>
#include <iostream>
#include <string_view>

#include "link/vault_unlock.h"
#include "server/start.h"

namespace {

// Commands that this build does not have. Anything else starts the server.
constexpr std::string_view kMissingCommands[] = {"export-space"};
constexpr int kMissingCommand = 2;

// How a start that could not go on ends; the desktop application shows the message.
constexpr int kRefusedStart = 101;

int unlock_vault(const char* slug) {
    std::signal(SIGPIPE, SIG_IGN);
    const auto outcome = tavro::vault_unlock(slug);
    (outcome.status == tavro::UnlockOutcome::unlocked ? std::cout : std::cerr) << outcome.text << std::endl;
    return outcome.status;
}

}  // namespace

int main(int count, char** arguments) {
    if (count > 1 && arguments[1] == std::string_view("vault-unlock"))
        return unlock_vault(count > 2 ? arguments[2] : "");
    for (const auto command : kMissingCommands) {
        if (count < 2 || arguments[1] != command) continue;
        std::cerr << command << ": not available in this build yet" << std::endl;
        return kMissingCommand;
    }
    try {
        tavro::serve();
        return EXIT_SUCCESS;
    } catch (const std::exception& error) {
        std::cerr << error.what() << std::endl;
        return kRefusedStart;
    }
}
