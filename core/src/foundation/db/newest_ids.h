#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <iterator>
#include <set>

#include "db/connection.h"

namespace tavro::db {

// The greatest ids of several groups of a table's rows. Each group comes from an index that holds its ids in their
// order, so that only those are read which may be among the newest.
class NewestIds {
  public:
    explicit NewestIds(std::size_t most) : most_(most) {}

    // The group's first column gives its ids, the greatest first. Those rows are left out that `counts` refuses.
    void add(Statement& group, const std::function<bool(const Statement&)>& counts = {}) {
        while (group.step() && ((counts && !counts(group)) || add(group.integer(0)))) {
        }
    }

    auto begin() const { return ids_.begin(); }
    auto end() const { return ids_.end(); }

  private:
    // False when the id is none of the newest.
    bool add(std::int64_t id) {
        ids_.insert(id);
        if (ids_.size() <= most_) return true;
        const auto least = std::prev(ids_.end());
        const bool stays = *least != id;
        ids_.erase(least);
        return stays;
    }

    const std::size_t most_;
    std::set<std::int64_t, std::greater<>> ids_;
};

}  // namespace tavro::db
