#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json.h"
#include "policy/caller.h"

namespace tavro {

struct ActivityPage {
    std::string search = "";            // a part of who did it, of what was done or of what it was about
    std::string from = "", until = "";  // only entries from then on, and before then, in UTC as their own times
    std::optional<std::int64_t> before = std::nullopt;  // the `id` of an entry: only older ones
    Json left_out = Json::array();                      // the tools whose calls are not asked for
};
// {audit, has_more}: who did what to which table or person, newest first. Older entries may quote values, so whoever
// does not see everything reads only their own.
Json activity(const Caller& caller, const ActivityPage& page);

}  // namespace tavro
