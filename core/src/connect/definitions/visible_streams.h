#pragma once

#include <optional>
#include <set>
#include <string>
#include <utility>

#include "policy/caller.h"

namespace tavro {

// The streams whose runs and schedules one caller is shown: errors and statuses hold the provider's values. These are
// the streams that the caller sees whole. Nothing tells any more what a removed stream held, so it is shown only to
// callers from whom nothing is kept.
class VisibleStreams {
  public:
    VisibleStreams(const Caller& caller);

    bool shows(const std::string& connector, const std::string& stream) const {
        return !whole_ || whole_->contains({connector, stream});
    }

  private:
    std::optional<std::set<std::pair<std::string, std::string>>> whole_;  // absent when nothing is kept from the caller
};

}  // namespace tavro
