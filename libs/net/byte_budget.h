#pragma once

#include <atomic>
#include <cstddef>

namespace tavro::net {

// Bounds the memory that many requests hold together. Safe to share between threads; it must outlive its shares.
class ByteBudget {
  public:
    explicit ByteBudget(std::size_t bytes) : left_(bytes) {}

    std::size_t left() const { return left_; }

    // What one request holds. The bytes return to the budget when the share goes.
    class Share {
      public:
        explicit Share(ByteBudget& budget) : budget_(budget) {}
        ~Share() { budget_.left_ += held_; }
        Share(const Share&) = delete;
        Share& operator=(const Share&) = delete;

        // False when the budget has too little left; the share then stays as it was.
        [[nodiscard]] bool grow_to(std::size_t bytes) {
            if (bytes <= held_) return true;
            const auto more = bytes - held_;
            for (auto left = budget_.left(); left >= more;) {
                if (!budget_.left_.compare_exchange_weak(left, left - more)) continue;
                held_ = bytes;
                return true;
            }
            return false;
        }

      private:
        ByteBudget& budget_;
        std::size_t held_ = 0;
    };

  private:
    std::atomic<std::size_t> left_;
};

}  // namespace tavro::net
