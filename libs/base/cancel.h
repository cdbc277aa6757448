#pragma once

#include <chrono>
#include <functional>
#include <stop_token>

// The one way to stop work. Whoever may end it holds a CancelFlag; the work is given the flag's std::stop_token. An
// empty token is never raised. Work sleeps with `sleep_for`, waits with std::condition_variable_any, which takes the
// token, and wakes any other wait from a std::stop_callback.
namespace tavro {

class CancelFlag {
  public:
    // The flag is also raised when one that it follows is.
    explicit CancelFlag(std::stop_token follows = {}, std::stop_token also_follows = {})
        : follower_(std::move(follows), [this] { raise(); }),
          second_follower_(std::move(also_follows), [this] { raise(); }) {}

    // For good. From any thread, any number of times.
    void raise() { source_.request_stop(); }
    bool raised() const { return source_.stop_requested(); }
    std::stop_token token() const { return source_.get_token(); }

  private:
    std::stop_source source_;
    std::stop_callback<std::function<void()>> follower_, second_follower_;
};

using Deadline = std::chrono::steady_clock::time_point;

// Now for a duration of 0 or less, and at most ten years on, so that no duration from outside overflows the clock.
Deadline deadline_after(std::chrono::duration<double> duration);

// False when the flag is raised, before the sleep or during it.
[[nodiscard]] bool sleep_until(const std::stop_token& cancel, Deadline deadline);
[[nodiscard]] inline bool sleep_for(const std::stop_token& cancel, std::chrono::duration<double> duration) {
    return sleep_until(cancel, deadline_after(duration));
}

}  // namespace tavro
