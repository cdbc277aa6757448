#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/memory_shares.h"

// SQLite's allocator, which keeps SQL from outside from taking the machine's memory.
namespace tavro::db {

// What all statements from outside may hold together. Each person has a share of it.
inline constexpr std::int64_t kOutsideMemory = std::int64_t{1} << 30;
// A statement that holds no more than this is never refused.
inline constexpr std::int64_t kSmallStatement = 16 << 20;

// Must precede every other use of SQLite. Connection does it.
void install_allocator();

// While this lives, the statements from outside that run on this thread count towards this person's share. Work begins
// for somebody in three places: the tool dispatcher, the route frame and the body of a job. Nobody else has to name the
// person, and where none is named the share is the server's own.
class WorkFor {
  public:
    explicit WorkFor(std::string person);
    ~WorkFor();
    WorkFor(const WorkFor&) = delete;
    WorkFor& operator=(const WorkFor&) = delete;

  private:
    const std::string person_;
    const std::string_view outer_;
};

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

    enum class Refusal { none, by_own_share, by_others };
    Refusal refusal() const { return refusal_; }

  private:
    bool report(std::int64_t held);

    MemoryAccount* outer_;
    std::int64_t held_ = 0;
    // What was reported of it. A small statement reports nothing and has no share.
    std::optional<HeldShare> share_;
    std::int64_t most_reported_ = 0;
    Refusal refusal_ = Refusal::none;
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
