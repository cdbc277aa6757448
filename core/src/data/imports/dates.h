#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tavro {

// In which order one column of a file writes day and month. 05/03/2024 alone may be either of two dates; the others
// beside it tell which.
class DateOrder {
  public:
    // Notes what a date with such numbers shows. Any other text shows nothing.
    void learn(std::string_view cell);

    struct Reading {
        std::optional<std::string> date;  // "2024-03-05 09:30" for 5/3/2024 9:30; an ISO 8601 date as it is
        bool unclear = false;             // it may be either of two dates
    };
    // An ISO 8601 date is known by its shape alone: whether a column takes 2024-02-31, or a time of day, its own rule
    // decides.
    Reading read(std::string_view cell) const;

    // "day first", "month first" or "both"; empty when the column has no such date.
    std::string_view text() const;

  private:
    bool seen_ = false;
    bool day_first_ = false, month_first_ = false;  // whether a date was seen that has this order for certain
};

}  // namespace tavro
