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
    // A run quotes the table that it filled, which need not be the one that its stream has now. `table` is the run's
    // `table_name`, which is empty where nobody knows it any more.
    bool shows_run(std::int64_t id, std::string_view table) const {
        return !whole_ || (!table.empty() && sight_.sees_whole(table) && id > earlier_.last_before(table).run);
    }
    // Its error may also quote what its code had read. `tables` is the run's `error_tables`.
    std::string error_of_run(std::int64_t id, std::string_view tables, const std::string& error) const {
        const auto is_shown = [&](std::string_view table) { return shows_run(id, table); };
        return std::ranges::all_of(split(tables, ','), is_shown)
                   ? error
                   : "its reason may tell what is kept from you: ask somebody who sees everything";
    }

  private:
    const Sight& sight_;
    const EarlierTables earlier_;
    std::optional<std::set<std::pair<std::string, std::string>>> whole_;  // absent when nothing is kept from the caller
};

}  // namespace tavro
