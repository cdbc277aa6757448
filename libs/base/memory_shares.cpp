#include "base/memory_shares.h"

namespace tavro {

HeldShare::HeldShare(MemoryShares& shares, std::string_view owner) : shares_(shares) {
    const std::lock_guard lock(shares_.mutex_);
    owner_ = shares_.owners_.try_emplace(std::string(owner)).first;
    ++owner_->second.parts;
}

HeldShare::~HeldShare() {
    const std::lock_guard lock(shares_.mutex_);
    set(0);
    if (--owner_->second.parts == 0) shares_.owners_.erase(owner_);
}

bool HeldShare::resize(std::int64_t bytes) {
    const std::lock_guard lock(shares_.mutex_);
    const auto more = bytes - held_;
    if (more > 0 && owner_->second.held + more > shares_.free_ - more) return false;
    set(bytes);
    return true;
}

void HeldShare::force(std::int64_t bytes) {
    const std::lock_guard lock(shares_.mutex_);
    set(bytes);
}

bool HeldShare::would_fit_alone(std::int64_t bytes) const {
    const std::lock_guard lock(shares_.mutex_);
    return 2 * (owner_->second.held - held_ + bytes) <= shares_.total_;
}

void HeldShare::set(std::int64_t bytes) {
    owner_->second.held += bytes - held_;
    shares_.free_ -= bytes - held_;
    held_ = bytes;
}

}  // namespace tavro
