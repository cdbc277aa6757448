/*
 * Reads CSV bytes into one flat list of cells and describes the result as JSON. The bytes are
 * first brought to UTF-8, then a delimiter is chosen, and RecordReader cuts the text into views
 * without copying the cells. The first record becomes the header; the others are told apart by
 * row_ends, the running cell count after each row. The cells point into the text that CsvFile
 * owns, so that text must stay alive and unchanged as long as they are used.
 */
#include "imports/csv.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>

#include "base/error.h"
#include "base/text.h"

namespace tavro {

namespace {

constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
constexpr std::size_t kSampleRows = 5;
// Counted in characters, not bytes, so a cut never splits a UTF-8 sequence.
constexpr std::size_t kShownCharacters = 2000;

[[noreturn]] void unreadable(const std::string& reason) { throw Error("the file is not readable as CSV: " + reason); }

// ISO 8859-1: every byte is the character of the same number.
std::string from_latin1(std::string_view bytes) {
    std::string text;
    text.reserve(bytes.size() + bytes.size() / 8);
    for (const char c : bytes) {
        const auto byte = static_cast<unsigned char>(c);
        if (byte < 0x80) {
            text += c;
        } else {
            // Bytes from 0x80 up become two UTF-8 bytes: 0xE9 gives 0xC0 | 3 = 0xC3, then 0x80 |
            // 0x29 = 0xA9.
            text += static_cast<char>(0xC0 | byte >> 6);
            text += static_cast<char>(0x80 | (byte & 0x3F));
        }
    }
    return text;
}

// Accepts the word tab, a backslash followed by t, or one ASCII character. Quotes and line breaks
// are refused because RecordReader gives them a meaning of their own.
char given_delimiter(std::string_view delimiter) {
    if (delimiter == "tab" || delimiter == "\\t") return '\t';
    const bool usable = delimiter.size() == 1 && static_cast<unsigned char>(delimiter[0]) < 0x80 &&
                        std::string_view("\"\r\n").find(delimiter[0]) == std::string_view::npos;
    if (!usable) unreadable(fmt::format("the delimiter '{}' is not one ASCII character (or \"tab\")", delimiter));
    return delimiter[0];
}

// Counts in the first line only. A comma wins ties and lines without any separator: "a;b,c" has
// one of each and gives a comma, while "a;b;c,d" gives a semicolon.
char detected_delimiter(std::string_view text) {
    const auto line = text.substr(0, text.find('\n'));
    const auto semicolons = std::ranges::count(line, ';');
    const auto commas = std::ranges::count(line, ',');
    const auto tabs = std::ranges::count(line, '\t');
    if (semicolons >= tabs && semicolons > commas) return ';';
    return tabs > commas ? '\t' : ',';
}

// Splits a text into records. A quoted cell loses its doubled quotes where it stands, as it only gets shorter.
class RecordReader {
  public:
    RecordReader(std::string& text, char delimiter)
        : at_(text.data()), end_(text.data() + text.size()), delimiter_(delimiter) {}

    // Appends the cells of the next record; false when there is none. Empty lines are no records.
    bool next(std::vector<std::string_view>& cells) {
        while (at_ != end_ && is_line_end(*at_)) line_ += *at_++ == '\n';
        if (at_ == end_) return false;
        while (true) {
            // The test for the end matters after a trailing delimiter: "a,b," still yields a
            // third, empty cell.
            cells.push_back(at_ != end_ && *at_ == '"' ? quoted_cell() : plain_cell());
            if (at_ == end_ || *at_ != delimiter_) return true;
            ++at_;
        }
    }

  private:
    static bool is_line_end(char c) { return c == '\n' || c == '\r'; }

    // Stops on the delimiter or line end without consuming it, since next() reads that character
    // to see whether the record goes on. quoted_cell() also uses it to move past what follows a
    // closing quote.
    std::string_view plain_cell() {
        const char* start = at_;
        while (at_ != end_ && *at_ != delimiter_ && !is_line_end(*at_)) ++at_;
        return {start, at_};
    }

    std::string_view quoted_cell() {
        const std::size_t first_line = line_;
        const char* start = ++at_;
        // The write position, which falls one character behind at_ with every doubled quote. The
        // raw cell "a ""b""" becomes a "b" in the same memory.
        char* out = at_;
        while (true) {
            // Jumps straight to the next quote, so delimiters and line breaks on the way stay part
            // of the cell.
            auto* quote = static_cast<char*>(std::memchr(at_, '"', static_cast<std::size_t>(end_ - at_)));
            if (!quote) unreadable(fmt::format("the quote that opens a cell on line {} is never closed", first_line));
            line_ += static_cast<std::size_t>(std::count(at_, quote, '\n'));
            out = std::copy(at_, quote, out);
            at_ = quote + 1;
            if (at_ == end_ || *at_ != '"') break;
            *out++ = *at_++;
        }
        // Anything but blanks here means that a quote was not doubled, and the cell may have swallowed whole lines.
        if (!is_blank(plain_cell())) {
            unreadable(fmt::format(
                "text follows the closing quote of a cell that opens on line {} (a quote inside a cell is doubled)",
                first_line));
        }
        return {start, out};
    }

    char* at_;
    char* end_;
    char delimiter_;
    // Serves error messages only. It counts line feeds, so a CRLF pair is one line.
    std::size_t line_ = 1;
};

std::string shown(std::string_view cell) {
    const auto start = first_chars(cell, kShownCharacters);
    return start.size() == cell.size() ? std::string(cell) : std::string(start) + "…";
}

// The example is the first cell that is not blank, and stays null when the column has none.
Json column_profile(const CsvFile& csv, std::size_t column) {
    std::size_t filled = 0;
    Json example = nullptr;
    for (std::size_t i = 0; i < csv.row_count(); ++i) {
        const auto cell = csv.cell(i, column);
        if (!is_blank(cell) && filled++ == 0) example = shown(cell);
    }
    return {{"column", csv.header[column]}, {"filled", filled}, {"example", example}};
}

}  // namespace

// With row_ends {3, 5}, row 1 starts at cell 3 and holds two cells. The index must be below the
// number of row ends.
std::span<const std::string_view> CsvFile::row(std::size_t index) const {
    const std::size_t start = index == 0 ? 0 : row_ends[index - 1];
    return std::span(cells).subspan(start, row_ends[index] - start);
}

// Rows may be shorter than the header; a missing cell reads as empty.
std::string_view CsvFile::cell(std::size_t index, std::size_t column) const {
    const auto cells_of_row = row(index);
    return column < cells_of_row.size() ? cells_of_row[column] : std::string_view();
}

CsvFile read_csv_file(std::string bytes, std::string_view delimiter) {
    // Left in place, the mark would become part of the first column's name.
    if (bytes.starts_with(kByteOrderMark)) bytes.erase(0, kByteOrderMark.size());
    if (bytes.find('\0') != bytes.npos) unreadable("it holds zero bytes, so it is not text; export it as CSV in UTF-8");

    CsvFile csv;
    const bool utf8 = valid_utf8(bytes);
    csv.encoding = utf8 ? "utf-8" : "latin-1";
    // The text sits behind a pointer so that moving a CsvFile leaves the characters where they
    // are; a short string held directly would move and leave the cells dangling.
    csv.text = std::make_unique<std::string>(utf8 ? std::move(bytes) : from_latin1(bytes));
    csv.delimiter = delimiter.empty() ? detected_delimiter(*csv.text) : given_delimiter(delimiter);

    RecordReader records(*csv.text, csv.delimiter);
    if (!records.next(csv.cells)) throw Error("the file has no line");
    for (const auto name : csv.cells) csv.header.emplace_back(trim(name));
    // The header is no data row, and row 0 must begin at cell 0.
    csv.cells.clear();

    // Each record is appended to the same list, and start marks where it begins.
    for (std::size_t start = 0; records.next(csv.cells); start = csv.cells.size()) {
        // A record such as ";;" has only blank cells. It is taken off the list again and gets no
        // row end.
        if (std::all_of(csv.cells.begin() + static_cast<std::ptrdiff_t>(start), csv.cells.end(), is_blank)) {
            csv.cells.resize(start);
        } else {
            csv.row_ends.push_back(csv.cells.size());
        }
    }
    return csv;
}

Json file_profile(std::string_view file, std::string_view name, const CsvFile& csv) {
    Json columns = Json::array();
    for (std::size_t i = 0; i < csv.header.size(); ++i) columns.push_back(column_profile(csv, i));
    Json sample = Json::array();
    for (std::size_t i = 0; i < std::min(csv.row_count(), kSampleRows); ++i) {
        Json cells = Json::array();
        for (const auto cell : csv.row(i)) cells.push_back(shown(cell));
        sample.push_back(std::move(cells));
    }
    return {
        {"file", file},
        {"name", name},
        {"rows", csv.row_count()},
        {"delimiter", std::string(1, csv.delimiter)},
        {"encoding", csv.encoding},
        {"columns", std::move(columns)},
        {"sample", std::move(sample)},
        {"next",
         "`import_run(file, table, key_columns, mode, columns={file column: table column}, decimal=',')` — a dry run "
         "first"},
    };
}

}  // namespace tavro
