#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

#include "base/json.h"
#include "db/connection.h"

namespace tavro {

// Takes all rows of the statement, in any order, and tells of each of its columns {nulls, distinct, min, max,
// frequent}. Among values that are equally frequent, the least come first. Of each value only 64 bits are kept, so
// that a million long texts need no more memory than a million numbers; in one of 300,000 columns with ten million
// values, two of them are taken for one.
//
// `expected` is about the number of rows. `affordable` is asked now and then how many of so many columns to go on with,
// after that many rows. The last ones are given up, and are missing from the answer.
using Affordable = std::function<std::size_t(std::size_t columns, std::int64_t rows)>;
std::vector<Json> tally_columns(db::Statement& rows, std::int64_t expected, const Affordable& affordable);

}  // namespace tavro
