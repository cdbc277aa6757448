#include "base/cancel.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>

namespace tavro {

Deadline deadline_after(std::chrono::duration<double> duration) {
    constexpr std::chrono::duration<double> kLongest = std::chrono::years(10);
    const auto now = std::chrono::steady_clock::now();
    // Written so that "not a number" means now.
    if (!(duration.count() > 0)) return now;
    return now + std::chrono::ceil<Deadline::duration>(std::min(duration, kLongest));
}

bool sleep_until(const std::stop_token& cancel, Deadline deadline) {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any().wait_until(lock, cancel, deadline, [] { return false; });
    return !cancel.stop_requested();
}

}  // namespace tavro
