#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace tavro {

class HeldShare;

// Memory that the work of several people has in common. An owner may take more as long as this leaves a third as much
// free as they then hold. So one who wants all gets three quarters, two get three sevenths each, and whoever comes new
// finds room.
//
// Work may also wait for room instead of being refused, while it holds memory for which others wait. Its owner leaves
// as much free as they hold, so that one who wants all gets half. So that not all wait for each other, the one piece of
// work that holds the most goes on: of an owner's work as long as that leaves something for whoever comes new, and of
// all work with what is kept for its end.
class MemoryShares {
  public:
    // `kept_for_end` is the most that one piece of work may hold, for work that waits.
    explicit MemoryShares(std::int64_t total, std::int64_t kept_for_end = 0)
        : total_(total), free_(total), kept_for_end_(kept_for_end) {}

    // What an owner gets while nobody else holds any, where work is refused.
    static constexpr std::int64_t most_of_one(std::int64_t total) { return total - total / 4; }

  private:
    friend class HeldShare;
    struct Owner {
        std::int64_t held = 0;
        std::size_t parts = 0;
    };

    bool has_room(const HeldShare& work, std::int64_t more) const;  // under the lock

    const std::int64_t total_;
    std::mutex mutex_;
    std::condition_variable_any more_free_;
    std::int64_t free_;
    const std::int64_t kept_for_end_;
    std::map<std::string, Owner, std::less<>> owners_;
    std::vector<const HeldShare*> waited_;  // the work that has ever waited
};

// Whose share some work counts towards.
struct MemoryOwner {
    MemoryShares& shares;
    std::string name;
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

    // The same for work that can wait until there is room. False when that was cancelled. Whoever waits must hold
    // nothing else that other work needs to come to its end.
    [[nodiscard]] bool await(std::int64_t bytes, const std::stop_token& cancel);

    // For what cannot be refused, such as a piece of work that is small. It counts all the same.
    void force(std::int64_t bytes);

    std::int64_t held() const { return held_; }

    // Whether the work could hold so many bytes if nobody but its owner held any. Where it could, a refusal passes.
    bool would_fit_alone(std::int64_t bytes) const;

  private:
    friend class MemoryShares;
    void set(std::int64_t bytes);  // under the lock

    MemoryShares& shares_;
    std::map<std::string, MemoryShares::Owner, std::less<>>::iterator owner_;
    std::int64_t held_ = 0;
    bool has_waited_ = false;
};

}  // namespace tavro
