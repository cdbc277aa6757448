#include "imports/csv.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>

#include "base/error.h"
#include "base/text.h"

namespace tavro {

namespace {

constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
constexpr std::size_t kMostCellsInLine = 16'384;

[[noreturn]] void unreadable(const std::string& reason) { throw Error("the file is not readable as CSV: " + reason); }

char given_delimiter(std::string_view delimiter) {
    if (delimiter == "tab" || delimiter == "\\t") return '\t';
    const bool usable = !delimiter.empty() && is_blank(delimiter.substr(1)) &&
                        static_cast<unsigned char>(delimiter[0]) < 0x80 &&
                        std::string_view("\"\r\n").find(delimiter[0]) == std::string_view::npos;
    if (!usable) unreadable(fmt::format("the delimiter '{}' is not one ASCII character (or \"tab\")", delimiter));
    return delimiter[0];
}

// Counts the possible delimiters of the first record that is not empty. Those inside quotes are text.
char detected_delimiter(std::string_view text) {
    std::size_t semicolons = 0, commas = 0, tabs = 0;
    bool quoted = false, in_cell = false;
    for (const char c : text.substr(std::min(text.find_first_not_of("\r\n"), text.size()))) {
        if (quoted) {
            quoted = c != '"';
            continue;
        }
        if (c == '\n' || c == '\r') break;
        semicolons += c == ';';
        commas += c == ',';
        tabs += c == '\t';
        // A quote within a cell is text. A doubled one within quotes closes them and opens them again.
        quoted = c == '"' && !in_cell;
        if (c != '"') in_cell = c != ';' && c != ',' && c != '\t';
    }
    if (semicolons >= tabs && semicolons > commas) return ';';
    return tabs > commas ? '\t' : ',';
}

// Splits a text into records, in place: each cell is moved forward over the delimiters and quotes before it.
class RecordReader {
  public:
    RecordReader(std::string& text, char delimiter)
        : start_(text.data()), at_(start_), end_(start_ + text.size()), out_(start_), delimiter_(delimiter) {}

    // Appends where each cell of the next record ends; false when there is none. Empty lines are no records.
    bool next(std::vector<std::uint32_t>& cell_ends) {
        while (at_ != end_ && is_line_end(*at_)) line_ += *at_++ == '\n';
        if (at_ == end_) return false;
        for (std::size_t cells = 1; cells <= kMostCellsInLine; ++cells) {
            if (at_ != end_ && *at_ == '"') {
                take_quoted_cell();
            } else {
                take(skip_plain_text());
            }
            cell_ends.push_back(static_cast<std::uint32_t>(out_ - start_));
            if (at_ == end_ || *at_ != delimiter_) return true;
            ++at_;
        }
        unreadable(
            fmt::format("line {} has more than {} cells: is '{}' its delimiter?", line_, kMostCellsInLine, delimiter_));
    }

    // The next cell overwrites what was read behind this position.
    void drop_after(std::uint32_t position) { out_ = start_ + position; }

  private:
    static bool is_line_end(char c) { return c == '\n' || c == '\r'; }

    void take(std::string_view text) { out_ = std::copy(text.begin(), text.end(), out_); }

    std::string_view skip_plain_text() {
        const char* start = at_;
        while (at_ != end_ && *at_ != delimiter_ && !is_line_end(*at_)) ++at_;
        return {start, at_};
    }

    void take_quoted_cell() {
        const std::size_t first_line = line_;
        ++at_;
        while (true) {
            const auto* quote = static_cast<const char*>(std::memchr(at_, '"', static_cast<std::size_t>(end_ - at_)));
            if (!quote) unreadable(fmt::format("the quote that opens a cell on line {} is never closed", first_line));
            line_ += static_cast<std::size_t>(std::count(at_, quote, '\n'));
            take({at_, quote});
            at_ = quote + 1;
            if (at_ == end_ || *at_ != '"') break;
            take("\"");
            ++at_;
        }
        // Anything but blanks here means that a quote was not doubled, and the cell may have swallowed whole lines.
        if (!is_blank(skip_plain_text())) {
            unreadable(fmt::format(
                "text follows the closing quote of a cell that opens on line {} (a quote inside a cell is doubled)",
                first_line));
        }
    }

    char* const start_;
    const char* at_;
    const char* const end_;
    char* out_;
    const char delimiter_;
    std::size_t line_ = 1;
};

}  // namespace

std::vector<std::string_view> CsvFile::row(std::size_t index) const {
    std::vector<std::string_view> cells(width(index));
    for (std::size_t column = 0; column < cells.size(); ++column) cells[column] = cell(index, column);
    return cells;
}

std::string_view CsvFile::cell(std::size_t index, std::size_t column) const {
    const auto position = row_start(index) + column;
    if (position >= row_ends[index]) return {};
    const auto start = position == 0 ? 0 : cell_ends[position - 1];
    return std::string_view(text).substr(start, cell_ends[position] - start);
}

bool CsvFile::filled_beyond_header(std::size_t index) const {
    const auto first = row_start(index) + header.size();
    if (first >= row_ends[index]) return false;
    const auto start = cell_ends[first - 1];
    return !is_blank(std::string_view(text).substr(start, cell_ends[row_ends[index] - 1] - start));
}

CsvFile read_csv_file(std::string bytes, std::string_view delimiter) {
    if (bytes.starts_with(kByteOrderMark)) bytes.erase(0, kByteOrderMark.size());
    if (bytes.find('\0') != bytes.npos) unreadable("it holds zero bytes, so it is not text; export it as CSV in UTF-8");

    CsvFile csv;
    csv.encoding = valid_utf8(bytes) ? "utf-8" : "latin-1";
    csv.text = text_of_bytes(std::move(bytes));
    csv.delimiter = delimiter.empty() ? detected_delimiter(csv.text) : given_delimiter(delimiter);

    const auto delimiters = std::ranges::count(csv.text, csv.delimiter), line_ends = std::ranges::count(csv.text, '\n');
    csv.cell_ends.reserve(static_cast<std::size_t>(delimiters + line_ends + 1));
    csv.row_ends.reserve(static_cast<std::size_t>(line_ends + 1));

    RecordReader records(csv.text, csv.delimiter);
    if (!records.next(csv.cell_ends)) throw Error("the file has no line");
    csv.row_ends.push_back(static_cast<std::uint32_t>(csv.cell_ends.size()));
    for (const auto name : csv.row(0)) csv.header.emplace_back(trim(name));
    csv.row_ends.clear();
    csv.cell_ends.clear();
    records.drop_after(0);

    while (true) {
        const auto cells = csv.cell_ends.size();
        const auto start = cells == 0 ? 0 : csv.cell_ends.back();
        if (!records.next(csv.cell_ends)) break;
        if (is_blank(std::string_view(csv.text).substr(start, csv.cell_ends.back() - start))) {
            csv.cell_ends.resize(cells);
            records.drop_after(start);
        } else {
            csv.row_ends.push_back(static_cast<std::uint32_t>(csv.cell_ends.size()));
        }
    }
    return csv;
}

}  // namespace tavro
