#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

namespace tavro {

// Memory that the work of several people has in common. An owner may take more as long as this leaves at least as much
// free as they then hold. So one who wants all gets half, two get a third each, and whoever comes new finds room.
class MemoryShares {
  public:
    explicit MemoryShares(std::int64_t total) : total_(total), free_(total) {}

  private:
    friend class HeldShare;
    struct Owner {
        std::int64_t held = 0;
        std::size_t parts = 0;
    };

    const std::int64_t total_;
    std::mutex mutex_;
    std::int64_t free_;
    std::map<std::string, Owner, std::less<>> owners_;
};

// What one piece of work holds of its owner's share. Its end gives all of it back.
class HeldShare {
  public:
    HeldShare(MemoryShares& shares, std::string_view owner);
    ~HeldShare();
    HeldShare(const HeldShare&) = delete;
    HeldShare& operator=(const HeldShare&) = delete;

    // Changes what the work holds to so many bytes. False where the owner's share has no room for more: the work then
    // holds what it held before. Less is never refused.
    [[nodiscard]] bool resize(std::int64_t bytes);

    // For what cannot be refused, such as a piece of work that is small. It counts all the same.
    void force(std::int64_t bytes);

    std::int64_t held() const { return held_; }

    // Whether the work could hold so many bytes if nobody but its owner held any. Where it could, a refusal passes.
    bool would_fit_alone(std::int64_t bytes) const;

  private:
    void set(std::int64_t bytes);  // under the lock

    MemoryShares& shares_;
    std::map<std::string, MemoryShares::Owner, std::less<>>::iterator owner_;
    std::int64_t held_ = 0;
};

}  // namespace tavro
