#pragma once

#include <cstddef>
#include <optional>

#include "imports/csv.h"

namespace tavro {

// Where the table of a file begins and ends among its records. Banks write the account and the period above it, and
// totals below.
struct TableBounds {
    std::optional<std::size_t> header;  // the record that names the columns
    std::size_t first, last;            // the rows: from the first one to before the last
    std::size_t columns;
};

// The first record is the header, unless it cannot be one: it has one cell alone above several columns, or it is
// narrower than most records below, or it holds dates or amounts. Then the first record that can be one is, or none.
// Only records that can be no rows are left out; what is in doubt stays a row, and is refused by its cells.
TableBounds find_table(const CsvFile& records);

}  // namespace tavro
