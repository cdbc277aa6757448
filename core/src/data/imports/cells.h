#pragma once

#include <span>
#include <string>
#include <string_view>
#include <variant>

#include "base/numbers.h"
#include "db/connection.h"
#include "imports/dates.h"

namespace tavro {

// Why a line cannot be imported.
struct CellRefusal {
    std::string problem;
    std::string cell = {};  // its first 30 characters, where it has to be shown

    std::string text() const;  // "'x' is not a number"
};

// Whether a column of that type takes numbers, or dates.
bool holds_numbers(std::string_view column_type);
bool holds_dates(std::string_view column_type);

// How the cells that feed one table column are read.
struct CellFormat {
    std::string column_type;  // the catalogue's word; any but the known ones takes a cell as text
    NumberFormat numbers = {};
    DateFormat dates = {};
    bool one_currency = true;  // where there are several, none is taken off
    // The texts that somebody has told to stand for no value, in any capitals, where the column cannot take them.
    std::span<const std::string> no_value = {};
};

// The value that a table column gets for one cell of a file; white space around the cell does not count, and an empty
// cell gives NULL.
std::variant<db::Value, CellRefusal> convert_import_cell(std::string_view cell, const CellFormat& format);

}  // namespace tavro
