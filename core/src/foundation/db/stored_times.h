#pragma once

#include <string>
#include <string_view>

// SQL conditions on the times that a workspace holds. A clock can stand wrong for a while, and the times that it gave
// stay. So numbers that are counted, such as ids, tell what came later. Where only a time can tell what is recent or
// over, these conditions know what a wrong clock leaves behind. A clock that is set back by some seconds changes
// nothing.
//
// Each `time` is an SQL expression, and each `period` one whose value SQLite reads as a span, as in "'5 minutes'". A
// condition on NULL is NULL. Times in Unix seconds have the same two questions in base/time.h.
namespace tavro::sql {

// Something happened within that period. Of an event that seems to lie ahead, nobody knows when it was.
std::string is_recent(std::string_view time, std::string_view period);

// What lasts or waits for no longer than the period has come to its end. One that lies further ahead than that was
// reckoned by a clock that stood ahead.
std::string is_over(std::string_view end, std::string_view period);
// The same in its two parts. Only apart do they find the first one in the order of an index.
std::string has_come(std::string_view end);
std::string lies_too_far_ahead(std::string_view end, std::string_view period);

}  // namespace tavro::sql
