#pragma once

#include <pthread.h>

#include <functional>
#include <optional>
#include <utility>

namespace tavro {

// The one way to start a thread. Its stack has 8 MB, which SQL and scripts need and which std::thread does not promise:
// on macOS it gives 512 KB. The destructor waits for the thread's end.
class Thread {
  public:
    Thread() = default;
    // The body must not throw. Fails when the system gives no more threads.
    explicit Thread(std::function<void()> body);
    ~Thread() { join(); }
    Thread(Thread&& other) noexcept : handle_(std::exchange(other.handle_, std::nullopt)) {}
    Thread& operator=(Thread&& other) noexcept;

    // Does nothing when there is no thread, or no longer.
    void join() noexcept;
    // Lets the thread end by itself. Whatever it uses must outlive it.
    void detach() noexcept;

  private:
    std::optional<pthread_t> handle_;
};

}  // namespace tavro
