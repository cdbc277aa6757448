#pragma once

#include "base/json.h"

namespace tavro {

// Whether a person would say that two values are the same, though services and tables write them in different ways:
// - Numbers are the same when all their digits are: 5 and 5.0, also when one of them is a text.
// - Two texts of digits are texts: "1.10" is another version than "1.1", and "007" another number plate than "7".
// - Flags may be 0 and 1, or "false" and "true".
// - Times are the same moment, in whatever zone and form. Where one of them is less precise, fractions of a second are
//   rounded or cut off. A day is no time of that day, except midnight.
// - Texts may differ in their line ends and in the white space within and around their lines, and an empty one is null.
// - The members of an object may stand in any order, also where one of the two is the text of the JSON.
bool is_same_value(const Json& a, const Json& b);

// Whether both are one number, also where both are texts, such as "7" and "7.00".
bool is_same_number(const Json& a, const Json& b);

}  // namespace tavro
