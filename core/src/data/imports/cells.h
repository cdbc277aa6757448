#pragma once

#include <string>
#include <string_view>
#include <variant>

#include "db/connection.h"

namespace tavro {

// Why a line cannot be imported. It names the cell by its first 30 characters.
struct CellRefusal {
    std::string reason;
};

// The value that a table column gets for one cell of a file; white space around the cell does not count, and an empty
// cell gives NULL. The type is the column's catalogue word; any but the known ones takes the cell as text. The decimal
// setting is "," or "." or "auto".
//
// Dates are checked by their shape alone: whether a column takes 2024-02-31, or a time of day, its own rule decides.
std::variant<db::Value, CellRefusal> convert_import_cell(std::string_view cell, std::string_view column_type,
                                                         std::string_view decimal);

// The refusal of a cell that the check of a date column does not accept.
CellRefusal not_a_date(std::string_view cell);

// The cell without white space and thousands separators, with a decimal point.
std::string normalise_number_text(std::string_view cell, std::string_view decimal);

}  // namespace tavro
