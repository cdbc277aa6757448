#pragma once

#include "base/json.h"
#include "db/connection.h"

namespace tavro {

// Takes all rows of a statement with one column, in any order, and gives {nulls, distinct, min, max, frequent}. Among
// values that are equally frequent, the least come first. Of each value only 64 bits are kept, so that a million long
// texts need no more memory than a million numbers; in one of 300,000 columns with ten million values, two of them are
// taken for one.
Json tally_column(db::Statement& rows);

}  // namespace tavro
