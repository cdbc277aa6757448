#include "db/stored_times.h"

#include <fmt/format.h>

#include "base/time.h"

namespace tavro::sql {

std::string is_recent(std::string_view time, std::string_view period) {
    return fmt::format("({0} >= datetime('now', '-' || {1}) AND {0} <= datetime('now', '+{2} seconds'))", time, period,
                       kUsualCorrection.count());
}

// Two comparisons that are joined by OR let SQLite look both up in an index.
std::string is_over(std::string_view end, std::string_view period) {
    return fmt::format("({} OR {})", has_come(end), lies_too_far_ahead(end, period));
}

std::string has_come(std::string_view end) { return fmt::format("{} <= datetime('now')", end); }

std::string lies_too_far_ahead(std::string_view end, std::string_view period) {
    return fmt::format("{} > datetime('now', '+{} seconds', '+' || {})", end, kUsualCorrection.count(), period);
}

}  // namespace tavro::sql
