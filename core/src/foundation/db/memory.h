#pragma once

#include <cstddef>
#include <cstdint>

// SQLite's allocator, which keeps SQL from outside from taking the machine's memory.
namespace tavro::db {

// What all statements from outside may hold together.
inline constexpr std::int64_t kOutsideMemory = std::int64_t{1} << 30;
// A statement that holds no more than this is never refused.
inline constexpr std::int64_t kSmallStatement = 16 << 20;

// Must precede every other use of SQLite. Connection does it.
void install_allocator();

// While this lives, what SQLite allocates on this thread counts as held by a statement from outside. Threads without an
// account are never refused and take no lock.
class MemoryAccount {
  public:
    MemoryAccount();
    ~MemoryAccount();
    MemoryAccount(const MemoryAccount&) = delete;
    MemoryAccount& operator=(const MemoryAccount&) = delete;

    // For the allocator. A negative number gives bytes back. False refuses them.
    bool take(std::int64_t bytes);

    bool refused() const { return refused_; }

  private:
    MemoryAccount* outer_;
    std::int64_t held_ = 0;
    std::int64_t reported_ = 0;  // the part of the process's total that is this account's
    std::int64_t most_reported_ = 0;
    bool refused_ = false;
};

// For the containers in which our SQL functions collect a statement's rows, so that they count too.
void* allocate(std::size_t bytes);
void release(void* block);

template <typename T>
struct Allocator {
    using value_type = T;
    T* allocate(std::size_t count) { return static_cast<T*>(db::allocate(count * sizeof(T))); }
    void deallocate(T* block, std::size_t) { release(block); }
    bool operator==(const Allocator&) const = default;
};

}  // namespace tavro::db
