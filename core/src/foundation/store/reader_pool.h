#pragma once

#include <any>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "db/connection.h"

namespace tavro {

struct PooledReader {
    using Time = std::chrono::steady_clock::time_point;

    db::Connection db;
    // The pool's generation when the connection was opened.
    std::uint64_t generation;
    // The cache key of what was installed on the connection. A reader without one serves everybody.
    std::string name = {};
    std::any equipment = {};
    Time idle_since = {};
    // The writes that had begun and ended when it last saw the tables.
    std::uint64_t seen_writes = 0;
};

// The idle read-only connections of one workspace.
class ReaderPool {
  public:
    // `writes` counts each write of the workspace twice: when it begins and when it has ended.
    ReaderPool(std::function<db::Connection()> open, const std::atomic<std::uint64_t>& writes)
        : open_(std::move(open)), writes_(writes) {}

    // An idle reader without equipment, or a new one.
    std::unique_ptr<PooledReader> take();
    // Null when no idle reader has this name.
    std::unique_ptr<PooledReader> take_idle(std::string_view name);
    void give_back(std::unique_ptr<PooledReader> reader);
    // Closes the idle readers. Those in use are closed when they are given back.
    void retire();
    // Closes those that have been idle since then or longer. Each holds megabytes, and nobody may ever ask again for
    // the views of one. False when there was none.
    bool close_idle(PooledReader::Time since);

  private:
    void show_changes(PooledReader& reader) const;

    const std::function<db::Connection()> open_;
    const std::atomic<std::uint64_t>& writes_;
    std::mutex mutex_;
    std::vector<std::unique_ptr<PooledReader>> idle_;  // the one that has been idle longest comes first
    std::uint64_t generation_ = 0;
};

}  // namespace tavro
