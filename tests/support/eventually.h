#pragma once

#include <chrono>
#include <functional>
#include <thread>

namespace tavro::test {

// For how long a test waits for anything. It only ends what hangs: on a busy machine all may stand still for a while.
inline constexpr std::chrono::seconds kPatience{120};

// Asks until the condition holds; false when the test's patience is over.
[[nodiscard]] inline bool eventually(const std::function<bool()>& condition) {
    const auto deadline = std::chrono::steady_clock::now() + kPatience;
    while (!condition()) {
        if (std::chrono::steady_clock::now() > deadline) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    return true;
}

}  // namespace tavro::test
