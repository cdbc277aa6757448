#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace tavro {

// The cells of a line, or of its rest, whose quotes are not doubled, as in "PAY "NOW" Ltd",5. A cell ends at a quote
// before a delimiter, so such a line may be read in several ways. Of the readings with at most so many cells, those
// with most of them count; without cells where these are several, or none.
std::vector<std::string> read_loose_cells(std::string_view line, char delimiter, std::size_t most_cells);

}  // namespace tavro
