/*
 * Wakes the calls that wait for one session. A `Watch` enters itself under the session's id while
 * it lives, `notify` marks and wakes the watches of that id, and one mutex guards both the entries
 * and their flags.
 */
#include "builder/change_signal.h"

#include <utility>

namespace tavro {

BuilderSignal::Watch::Watch(BuilderSignal& signal, const std::string& session) : signal_(signal) {
    const std::lock_guard lock(signal_.mutex_);
    entry_ = signal_.watches_.emplace(session, this);
}

BuilderSignal::Watch::~Watch() {
    const std::lock_guard lock(signal_.mutex_);
    signal_.watches_.erase(entry_);
}

bool BuilderSignal::Watch::wait(Deadline deadline, const std::stop_token& cancel) {
    std::unique_lock lock(signal_.mutex_);
    woken_.wait_until(lock, cancel, deadline, [this] { return changed_; });
    // Resetting the flag lets the same watch wait again. A change from before the wait ends it at
    // once.
    return std::exchange(changed_, false);
}

void BuilderSignal::notify(const std::string& session) {
    const std::lock_guard lock(mutex_);
    for (auto [entry, end] = watches_.equal_range(session); entry != end; ++entry) {
        entry->second->changed_ = true;
        entry->second->woken_.notify_one();
    }
}

}  // namespace tavro
