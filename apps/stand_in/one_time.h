#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "base/cancel.h"

namespace tavro::stand_in {

// What a browser carries back to the program that sent it leads to one of these values. Each is good once, for ten
// minutes. A restart forgets them.
template <typename Value>
class OneTime {
  public:
    // Gives what stands under the key: this value, unless there was one already.
    Value put(const std::string& key, Value value) {
        const std::lock_guard lock(mutex_);
        std::erase_if(values_, [](const auto& entry) { return is_over(entry.second); });
        return values_.insert({key, {std::move(value), deadline_after(std::chrono::minutes(10))}}).first->second.value;
    }
    std::optional<Value> take(const std::string& key) {
        const std::lock_guard lock(mutex_);
        const auto entry = values_.extract(key);
        return entry && !is_over(entry.mapped()) ? std::optional(std::move(entry.mapped().value)) : std::nullopt;
    }

  private:
    struct Kept {
        Value value;
        Deadline end;
    };
    static bool is_over(const Kept& kept) { return kept.end < std::chrono::steady_clock::now(); }

    std::mutex mutex_;
    std::map<std::string, Kept> values_;
};

}  // namespace tavro::stand_in
