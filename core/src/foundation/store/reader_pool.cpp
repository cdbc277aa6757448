#include "store/reader_pool.h"

#include <fmt/format.h>

#include <algorithm>

namespace tavro {

namespace {

constexpr std::size_t kIdleReaders = 64;

// In kilobytes. A join reads the same pages again and again, and each time that one is not in the cache it is decrypted
// anew. An idle reader keeps as much as SQLite gives a connection by itself.
constexpr int kRunningCache = 8192, kIdleCache = 2000;

void free_large_cache(db::Connection& db) {
    int used = 0, unused = 0;
    sqlite3_db_status(db.handle(), SQLITE_DBSTATUS_CACHE_USED, &used, &unused, 0);
    if (used <= kIdleCache * 1024 * 5 / 4) return;
    const auto sql = fmt::format("PRAGMA cache_size=-{}; PRAGMA cache_size=-{}", kIdleCache, kRunningCache);
    sqlite3_exec(db.handle(), sql.c_str(), nullptr, nullptr, nullptr);
}

}  // namespace

std::unique_ptr<PooledReader> ReaderPool::take() {
    if (auto idle = take_idle("")) return idle;
    std::unique_lock lock(mutex_);
    const auto generation = generation_;
    lock.unlock();
    auto reader = std::make_unique<PooledReader>(open_(), generation);
    reader->db.batch(fmt::format("PRAGMA cache_size=-{}", kRunningCache));
    return reader;
}

std::unique_ptr<PooledReader> ReaderPool::take_idle(std::string_view name) {
    std::unique_lock lock(mutex_);
    const auto found = std::find_if(idle_.rbegin(), idle_.rend(), [&](const auto& idle) { return idle->name == name; });
    if (found == idle_.rend()) return nullptr;
    auto reader = std::move(*found);
    idle_.erase(std::next(found).base());
    lock.unlock();
    show_changes(*reader);
    return reader;
}

// SQLite's functions about tables tell what the connection knows of them. Stepping any statement compares that with the
// file, which costs as much as reading a row. So it is left out where nobody has written since the last time.
void ReaderPool::show_changes(PooledReader& reader) const {
    const auto writes = writes_.load();
    const bool is_writing = writes % 2 == 1;
    if (!is_writing && reader.seen_writes == writes) return;
    reader.db.count("SELECT 1 FROM sqlite_master LIMIT 1");
    reader.seen_writes = writes;
}

void ReaderPool::give_back(std::unique_ptr<PooledReader> reader) {
    // The evicted reader is declared before the lock, so that it is closed after the lock is released.
    std::unique_ptr<PooledReader> evicted;
    free_large_cache(reader->db);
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
