#pragma once

#include <string_view>

namespace tavro {

// What a cell of a file looks like, whatever the others hold.
enum class CellKind { blank, text, number, date };

// "NA" and cells without a letter or digit are blank. Months and times of day count as dates.
CellKind cell_kind(std::string_view cell);

}  // namespace tavro
