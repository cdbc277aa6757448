#include "db/memory.h"

#include <sqlite3.h>

#include <algorithm>
#include <cstdlib>
#include <new>
#include <utility>

#include "base/error.h"
#include "base/platform.h"

namespace tavro::db {

namespace {

// An account reports to its person's share in steps of this size, so that small statements share nothing between
// threads.
constexpr std::int64_t kReportStep = 256 << 10;

// What the C library adds to each block, which matters to a sort of very many small rows.
constexpr std::int64_t kBlockOverhead = 24;

// The C library keeps freed memory for each thread apart, so large statements on many threads would add up.
constexpr std::int64_t kWorthReturning = 64 << 20;

// A person gets three quarters of what others leave. Who is refused, and could alone hold so much more, holds less than
// the others.
constexpr std::int64_t kMuch = kOutsideMemory / 3;

// These cannot have an owner: SQLite has one allocator for the process and passes it no argument.
MemoryShares shares(kOutsideMemory);
thread_local std::string_view person;
thread_local MemoryAccount* account = nullptr;
sqlite3_mem_methods system_allocator;

bool take(std::int64_t bytes) { return !account || account->take(bytes); }

void* counted_malloc(int size) { return take(size + kBlockOverhead) ? system_allocator.xMalloc(size) : nullptr; }

void* counted_realloc(void* block, int size) {
    return take(size - system_allocator.xSize(block)) ? system_allocator.xRealloc(block, size) : nullptr;
}

void counted_free(void* block) {
    take(-system_allocator.xSize(block) - kBlockOverhead);
    system_allocator.xFree(block);
}

int configure_sqlite() {
    if (const int code = sqlite3_config(SQLITE_CONFIG_GETMALLOC, &system_allocator)) return code;
    auto counted = system_allocator;
    counted.xMalloc = counted_malloc;
    counted.xRealloc = counted_realloc;
    counted.xFree = counted_free;
    return sqlite3_config(SQLITE_CONFIG_MALLOC, &counted);
}

}  // namespace

void install_allocator() {
    static const int code = configure_sqlite();
    if (code != SQLITE_OK) throw Error("SQLite was used before its allocator was installed");
}

WorkFor::WorkFor(std::string name) : person_(std::move(name)), outer_(std::exchange(person, person_)) {}

WorkFor::~WorkFor() { person = outer_; }

MemoryAccount::MemoryAccount() : outer_(account) { account = this; }

MemoryAccount::~MemoryAccount() {
    account = outer_;
    if (most_reported_ > kWorthReturning) platform::return_freed_memory();
}

bool MemoryAccount::take(std::int64_t bytes) {
    // A statement also frees blocks that are older than its account, such as cached pages.
    const auto held = std::max<std::int64_t>(held_ + bytes, 0);
    if (std::abs(held - (share_ ? share_->held() : 0)) >= kReportStep && !report(held)) return false;
    held_ = held;
    return true;
}

bool MemoryAccount::report(std::int64_t held) {
    if (!share_) share_.emplace(shares, person);
    if (held <= kSmallStatement) {
        share_->force(held);
    } else if (!share_->resize(held)) {
        const bool others_hold_much = share_->would_fit_alone(held + kMuch);
        refusal_ = others_hold_much ? Refusal::by_others : Refusal::by_own_share;
        return false;
    }
    most_reported_ = std::max(most_reported_, held);
    return true;
}

void* allocate(std::size_t bytes) {
    void* block = sqlite3_malloc64(bytes);
    if (!block) throw std::bad_alloc();
    return block;
}

void release(void* block) { sqlite3_free(block); }

}  // namespace tavro::db
