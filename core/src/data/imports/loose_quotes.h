#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace tavro {

// The cells of a line, or of its rest, whose quotes are not doubled, as in "PAY "NOW" Ltd",5. A cell ends at a quote
// before a delimiter, so such a line may be read in several ways.
struct LooseCells {
    std::vector<std::string> cells;  // empty when no reading is the right one
    bool unclear = false;            // whether the line can be read, but not in one way with so many cells
};
// Of the readings with at most so many cells, those with most of them count.
LooseCells read_loose_cells(std::string_view line, char delimiter, std::size_t most_cells);

}  // namespace tavro
