#include <cstdlib>
#include <exception>
#include <iostream>

#include "server/start.h"

namespace {

// How a start that could not go on ends; the desktop application shows the message.
constexpr int kRefusedStart = 101;

}  // namespace

int main() {
    try {
        tavro::serve();
        return EXIT_SUCCESS;
    } catch (const std::exception& error) {
        std::cerr << error.what() << std::endl;
        return kRefusedStart;
    }
}
