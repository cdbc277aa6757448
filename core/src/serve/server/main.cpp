#include <cstdlib>
#include <exception>
#include <iostream>
#include <string_view>

#include "server/start.h"

namespace {

// Commands that this build does not have. Anything else starts the server.
constexpr std::string_view kMissingCommands[] = {"export-space", "vault-unlock"};
constexpr int kMissingCommand = 2;

// How a start that could not go on ends; the desktop application shows the message.
constexpr int kRefusedStart = 101;

}  // namespace

int main(int count, char** arguments) {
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
