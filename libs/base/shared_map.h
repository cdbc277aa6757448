/*
 * Guards a std::map with one mutex, which each method holds until it returns. Separate calls are
 * not one step: another thread may come in between find and remember.
 */
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <utility>

namespace tavro {

// What several threads remember together in memory.
template <typename Key, typename Value>
class SharedMap {
  public:
    std::optional<Value> find(const Key& key) const {
        const std::lock_guard lock(mutex_);
        const auto found = values_.find(key);
        // A copy, so it stays valid when another thread replaces or forgets the entry.
        return found == values_.end() ? std::nullopt : std::optional(found->second);
    }
    void remember(const Key& key, Value value) {
        const std::lock_guard lock(mutex_);
        values_.insert_or_assign(key, std::move(value));
    }
    void forget(const Key& key) {
        const std::lock_guard lock(mutex_);
        values_.erase(key);
    }

  private:
    mutable std::mutex mutex_;
    std::map<Key, Value> values_;
};

}  // namespace tavro
