#pragma once

#include <string>
#include <string_view>
#include <variant>

#include "base/numbers.h"
#include "db/connection.h"
#include "imports/csv.h"
#include "imports/dates.h"

namespace tavro {

// Why a line cannot be imported. It names the cell by its first 30 characters.
struct CellRefusal {
    std::string reason;
};

// Whether a column of that type takes numbers, or dates.
bool holds_numbers(std::string_view column_type);
bool holds_dates(std::string_view column_type);

// How the cells that feed one table column are read.
struct CellFormat {
    std::string column_type;  // the catalogue's word; any but the known ones takes a cell as text
    NumberFormat numbers = NumberFormat();
    DateOrder dates = {};

    // Whether cells of this type show how the others beside them are written.
    bool learns() const;
    void learn(std::string_view cell);
};

// The value that a table column gets for one cell of a file; white space around the cell does not count, and an empty
// cell gives NULL.
std::variant<db::Value, CellRefusal> convert_import_cell(std::string_view cell, const CellFormat& format);

// How the numbers of a whole file are written, as its columns of numbers show.
NumberFormat number_format(const CsvFile& csv, std::string_view decimal_mark = {});

// The refusal of a cell that the check of a date column does not accept.
CellRefusal not_a_date(std::string_view cell);

}  // namespace tavro
