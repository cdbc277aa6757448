#pragma once

#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>
#include <utility>

namespace tavro {

// Knows who reads a workspace, and can hold new reads back for a moment.
class ReadGate {
  public:
    // Somebody's stay behind the gate, for as long as this lives. It may end on another thread.
    class Pass {
      public:
        // Waits while the gate is closed. A thread that is inside already never waits, because the gate may be waiting
        // for it. So a reader must never wait for another thread that is yet to read.
        Pass(ReadGate& gate, bool reads);
        ~Pass();
        Pass(Pass&& other) noexcept
            : gate_(std::exchange(other.gate_, nullptr)), reads_(other.reads_), thread_(other.thread_) {}
        Pass& operator=(Pass&&) = delete;

      private:
        ReadGate* gate_;
        bool reads_;
        std::thread::id thread_;
    };

    // Keeps new reads out for as long as this lives.
    class Closed {
      public:
        explicit Closed(ReadGate& gate);
        ~Closed();
        Closed(const Closed&) = delete;
        Closed& operator=(const Closed&) = delete;

        // False when somebody still reads after that time.
        bool wait_for_readers(std::chrono::milliseconds patience);

      private:
        ReadGate& gate_;
    };

  private:
    std::mutex mutex_;
    std::condition_variable changed_;
    bool closed_ = false;
    std::size_t readers_ = 0;
    std::map<std::thread::id, std::size_t> inside_;
};

}  // namespace tavro
