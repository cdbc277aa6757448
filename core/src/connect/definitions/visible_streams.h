#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "base/text.h"
#include "policy/caller.h"
#include "policy/earlier_tables.h"

namespace tavro {

// The streams whose runs and schedules one caller is shown: errors and statuses hold the provider's values. These are
// the streams that the caller sees whole. Nothing tells any more what a removed stream held, so it is shown only to
// callers from whom nothing is kept. Whoever shows a run asks about that run too.
class VisibleStreams {
  public:
    // The caller must outlive this value.
    VisibleStreams(const Caller& caller);

    bool shows(const std::string& connector, const std::string& stream) const {
        return !whole_ || whole_->contains({connector, stream});
    }
    // A run quotes the table that it filled, which need not be the one that its stream has now, and its error may quote
    // those that its code had read. `tables` is the run's `table_name`: all of these, or nothing where nobody knows
    // them.
    bool shows_run(std::int64_t id, std::string_view tables) const {
        return !whole_ || std::ranges::all_of(split(tables, ','), [&](std::string_view table) {
            return sight_.sees_whole(table) && id > earlier_.last_before(table).run;
        });
    }

  private:
    const Sight& sight_;
    const EarlierTables earlier_;
    std::optional<std::set<std::pair<std::string, std::string>>> whole_;  // absent when nothing is kept from the caller
};

}  // namespace tavro
