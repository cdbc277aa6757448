#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace tavro {

// A CSV file as it was read. Its cells stand in one text, with four bytes for each: a file of 25 MB may hold millions.
struct CsvFile {
    std::vector<std::string> header;  // trimmed
    std::string_view encoding;        // "utf-8" or "latin-1"
    char delimiter;

    // Rows in file order, without the header and without rows that hold only white space. A row may have fewer or more
    // cells than the header; its cells are not trimmed.
    std::size_t row_count() const { return row_ends.size(); }
    // How many cells the row has. Go through these and not through the header's columns, of which a small file may have
    // thousands beside a million short rows.
    std::size_t width(std::size_t index) const { return row_ends[index] - row_start(index); }
    std::vector<std::string_view> row(std::size_t index) const;
    // Empty where the row is too short.
    std::string_view cell(std::size_t index, std::size_t column) const;
    // Whether the row has anything but white space after the header's last column.
    bool filled_beyond_header(std::size_t index) const;

    std::string text;                      // the cells one after another, and nothing between them
    std::vector<std::uint32_t> cell_ends;  // positions in `text`
    std::vector<std::uint32_t> row_ends;   // positions in `cell_ends`

  private:
    std::size_t row_start(std::size_t index) const { return index == 0 ? 0 : row_ends[index - 1]; }
};

// The delimiter is one ASCII character, perhaps with blanks behind it, or "tab", or "\t" written out; when empty, the
// first record tells it. Bytes that are not UTF-8 are read as Windows-1252, which the encoding calls Latin-1. Refuses
// what is not text, a quote that is not closed or not doubled, a line that no spreadsheet is wide enough for, and a
// file without a line.
CsvFile read_csv_file(std::string bytes, std::string_view delimiter = {});

}  // namespace tavro
