#pragma once

#include <chrono>
#include <ctime>

namespace tavro::test {

// The processor time that this process spends on the work. Unlike the time on the clock, it does not grow with
// whatever else the machine is doing.
template <typename Work>
std::chrono::milliseconds computing_time(const Work& work) {
    const auto start = std::clock();
    work();
    return std::chrono::milliseconds((std::clock() - start) * 1000 / CLOCKS_PER_SEC);
}

}  // namespace tavro::test
