#include "state/failed_tokens.h"

namespace tavro {

void FailedTokens::drop_old() {
    const auto now = std::chrono::steady_clock::now();
    while (!times_.empty() && now - times_.front() >= window_) times_.pop_front();
}

void FailedTokens::add() {
    std::lock_guard lock(mutex_);
    drop_old();
    if (times_.size() < kLimit) times_.push_back(std::chrono::steady_clock::now());
}

bool FailedTokens::too_many() {
    std::lock_guard lock(mutex_);
    drop_old();
    return times_.size() >= kLimit;
}

}  // namespace tavro
