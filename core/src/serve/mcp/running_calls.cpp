/*
 * Keeps a stop flag for each running call from the making of its `Place` to its end, under the
 * mutex that `cancel` takes too.
 */
#include "mcp/running_calls.h"

#include <utility>

namespace tavro {

RunningCalls::Place::Place(RunningCalls& calls, Key key) : calls_(calls) {
    const std::lock_guard lock(calls_.mutex_);
    // A multimap takes equal keys as separate entries, and this iterator stays valid while others
    // come and go.
    place_ = calls_.flags_.emplace(std::piecewise_construct, std::forward_as_tuple(std::move(key)), std::tuple());
}

RunningCalls::Place::~Place() {
    const std::lock_guard lock(calls_.mutex_);
    calls_.flags_.erase(place_);
}

void RunningCalls::cancel(const Key& key) {
    const std::lock_guard lock(mutex_);
    const auto [first, end] = flags_.equal_range(key);
    if (first != end && std::next(first) == end) first->second.raise();
}

}  // namespace tavro
