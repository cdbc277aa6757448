#pragma once

#include <time.h>

#include <chrono>

namespace tavro {

// How long this thread has computed so far. To ask costs a hundred times as much as to read a clock.
inline std::chrono::nanoseconds thread_time() {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec);
}

}  // namespace tavro
