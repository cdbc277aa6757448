#include "base/memory_shares.h"

#include <algorithm>

namespace tavro {

namespace {

// What work that waits leaves free, so that whoever comes with something small never waits for it.
constexpr std::int64_t kPartForNewcomers = 8;

}  // namespace

bool MemoryShares::has_room(const HeldShare& work, std::int64_t more) const {
    std::int64_t most = 0, most_of_owner = 0;
    for (const auto* other : waited_) {
        most = std::max(most, other->held_);
        if (other->owner_ == work.owner_) most_of_owner = std::max(most_of_owner, other->held_);
    }
    if (work.has_waited_ && work.held_ == most) return true;
    const auto left = free_ - more - std::max<std::int64_t>(kept_for_end_ - most, 0);
    const bool goes_first = work.has_waited_ && work.held_ == most_of_owner;
    const auto held = work.owner_->second.held + more;
    const auto usual = kept_for_end_ > 0 ? held : (held + 2) / 3;
    return left >= (goes_first ? std::min(usual, total_ / kPartForNewcomers) : usual);
}

HeldShare::HeldShare(MemoryShares& shares, std::string_view owner) : shares_(shares) {
    const std::lock_guard lock(shares_.mutex_);
    owner_ = shares_.owners_.try_emplace(std::string(owner)).first;
    ++owner_->second.parts;
}

HeldShare::~HeldShare() {
    const std::lock_guard lock(shares_.mutex_);
    std::erase(shares_.waited_, this);
    set(0);
    if (--owner_->second.parts == 0) shares_.owners_.erase(owner_);
}

bool HeldShare::resize(std::int64_t bytes) {
    const std::lock_guard lock(shares_.mutex_);
    if (bytes > held_ && !shares_.has_room(*this, bytes - held_)) return false;
    set(bytes);
    return true;
}

bool HeldShare::await(std::int64_t bytes, const std::stop_token& cancel) {
    std::unique_lock lock(shares_.mutex_);
    const auto fits = [&] { return bytes <= held_ || shares_.has_room(*this, bytes - held_); };
    if (!fits()) {
        if (!has_waited_) shares_.waited_.push_back(this);
        has_waited_ = true;
        if (!shares_.more_free_.wait(lock, cancel, fits)) return false;
    }
    set(bytes);
    return true;
}

void HeldShare::force(std::int64_t bytes) {
    const std::lock_guard lock(shares_.mutex_);
    set(bytes);
}

bool HeldShare::would_fit_alone(std::int64_t bytes) const {
    const std::lock_guard lock(shares_.mutex_);
    return owner_->second.held - held_ + bytes <= MemoryShares::most_of_one(shares_.total_);
}

void HeldShare::set(std::int64_t bytes) {
    const auto more = bytes - held_;
    owner_->second.held += more;
    shares_.free_ -= more;
    held_ = bytes;
    if (more < 0) shares_.more_free_.notify_all();
}

}  // namespace tavro
