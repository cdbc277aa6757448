#include "store/reader_pool.h"

#include <algorithm>

namespace tavro {

namespace {

constexpr std::size_t kIdleReaders = 64;

}  // namespace

std::unique_ptr<PooledReader> ReaderPool::take() {
    if (auto idle = take_idle("")) return idle;
    std::unique_lock lock(mutex_);
    const auto generation = generation_;
    lock.unlock();
    return std::make_unique<PooledReader>(open_(), generation);
}

std::unique_ptr<PooledReader> ReaderPool::take_idle(std::string_view name) {
    std::unique_lock lock(mutex_);
    const auto found = std::find_if(idle_.rbegin(), idle_.rend(), [&](const auto& idle) { return idle->name == name; });
    if (found == idle_.rend()) return nullptr;
    auto reader = std::move(*found);
    idle_.erase(std::next(found).base());
    lock.unlock();
    // Stepping any statement compares the schema with the file's, so a change since the last loan is seen here.
    reader->db.count("SELECT 1 FROM sqlite_master LIMIT 1");
    return reader;
}

void ReaderPool::give_back(std::unique_ptr<PooledReader> reader) {
    // The evicted reader is declared before the lock, so that it is closed after the lock is released.
    std::unique_ptr<PooledReader> evicted;
    std::lock_guard lock(mutex_);
    if (reader->generation != generation_) return;
    reader->idle_since = std::chrono::steady_clock::now();
    if (idle_.size() >= kIdleReaders) {
        evicted = std::move(idle_.front());
        idle_.erase(idle_.begin());
    }
    idle_.push_back(std::move(reader));
}

void ReaderPool::retire() {
    std::lock_guard lock(mutex_);
    idle_.clear();
    ++generation_;
}

bool ReaderPool::close_idle(PooledReader::Time since) {
    // They are closed after the lock is released.
    std::vector<std::unique_ptr<PooledReader>> closed;
    const std::lock_guard lock(mutex_);
    const auto first_kept = std::ranges::find_if(idle_, [&](const auto& idle) { return idle->idle_since > since; });
    std::move(idle_.begin(), first_kept, std::back_inserter(closed));
    idle_.erase(idle_.begin(), first_kept);
    return !closed.empty();
}

}  // namespace tavro
