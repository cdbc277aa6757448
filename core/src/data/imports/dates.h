#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/months.h"

// Dates as people write them.
namespace tavro {

// 05/03/2024 may be either of two dates. The third order is only that of dates like 24/03/05 for 5 March 2024.
enum class DateOrder { day_first, month_first, year_first };
std::string_view text_of(DateOrder order);  // "day first"
// None for an empty text. Refuses any other than those three.
std::optional<DateOrder> date_order_named(std::string_view text);

// What some dates show of the way they are written.
struct DateSigns {
    // The first date that has this order for certain, and the first that may have either; empty for none.
    std::string day_first, month_first, open;
    Languages languages = Languages().set();  // which know all the names of months
    // Whether all dates may be like 24/03/05 for 5 March 2024, since each begins with a year of late. Absent when none
    // leaves the place of its year open.
    std::optional<bool> may_begin_with_year = {};
    std::string form = {};  // of the first text: "-", "." or "/", and "yyyy" if it ends with a whole year

    // Notes what a date shows; false when the text is none.
    bool learn(std::string_view text);
    // Notes what another column shows.
    void add(const DateSigns& column);

    // The order that some dates have for certain, and none contradicts.
    std::optional<DateOrder> order() const;
    bool contradict() const { return !day_first.empty() && !month_first.empty(); }
    // Whether the order matters to any date.
    bool have_order() const { return !day_first.empty() || !month_first.empty() || !open.empty(); }
};

// How the dates of one column are read.
struct DateFormat {
    std::optional<DateOrder> order = {};  // without one, a date that may be either of two is refused
    Languages languages = Languages().set();

    enum class Failure { no_date, order_unclear, month_unclear, has_time };
    struct Reading {
        std::string date = {};  // "2024-03-05", or "2024-03-05 09:30" with the time and offset as ISO 8601 writes them
        std::optional<Failure> failure = {};
    };
    // A time of midnight is left out where times are not wanted, and any other refused.
    Reading read(std::string_view text, bool with_time) const;
};

// "12/02/2026 is 12 February 2026" for a date that may be either of two.
std::string date_as_read(std::string_view text, DateOrder order);

}  // namespace tavro
