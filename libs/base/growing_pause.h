#pragma once

#include <algorithm>
#include <chrono>

namespace tavro {

// The pause between tries of something that is out of reach: twice as long after each, up to the longest.
class GrowingPause {
  public:
    using Duration = std::chrono::milliseconds;

    GrowingPause(Duration first, Duration longest) : first_(first), longest_(longest), next_(first) {}

    Duration next() const { return next_; }
    // Gives the pause that follows now.
    Duration take() {
        const auto pause = next_;
        next_ = std::min(2 * next_, longest_);
        return pause;
    }
    void reset() { next_ = first_; }

  private:
    Duration first_, longest_, next_;
};

}  // namespace tavro
