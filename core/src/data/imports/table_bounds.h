#pragma once

#include <cstddef>
#include <optional>

#include "imports/csv.h"

namespace tavro {

// The record that names the columns; none in a file without names.
using Header = std::optional<std::size_t>;

// Where the table of a file begins among its records. Banks write the account and the period above it.
struct TableStart {
    Header header;
    std::size_t first;    // the first row
    std::size_t columns;  // how many it has
    // The header of another reading that the records allow as well: only a person can tell which of the two is meant.
    std::optional<Header> other = {};
};

// The header is the first record that is as wide as the table and names what stands below it. A record before the first
// row is left out only where it cannot be a row, since its cells do not fit the columns in number or kind. `told` is
// the header where its names are known.
TableStart find_table(const CsvFile& records, const std::optional<Header>& told = {});

}  // namespace tavro
