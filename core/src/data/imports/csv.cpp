#include "imports/csv.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <map>

#include "base/ascii.h"
#include "base/encodings.h"
#include "base/error.h"
#include "base/text.h"

namespace tavro {

namespace {

constexpr std::size_t kMostCellsInLine = 16'384;

[[noreturn]] void unreadable(const std::string& reason) { throw Error("the file is not readable as CSV: " + reason); }

constexpr std::size_t kJudgedBytes = 1000;

// The format of what is no table: text has no zero character, and the beginning tells PDF, JSON, HTML and XML. Empty
// for any other text.
std::string_view other_format(std::string_view text) {
    if (text.starts_with("%PDF-") || text.find('\0') != text.npos) return "in a program's own format";
    static const RE2 json(R"(^(\{["}]|\[["{[\]]))");
    // The names of columns may stand in tags too, as <DATE> or <b>Date</b>, but not in tags within tags.
    static const RE2 markup(R"((?i)^<(\?xml|!doctype|!--|html|[^>]*>(<.*)?</))", RE2::Latin1);
    const auto beginning = remove_space(text.substr(0, kJudgedBytes));
    if (RE2::PartialMatch(beginning, json)) return "JSON";
    return RE2::PartialMatch(beginning, markup) ? "HTML or XML" : "";
}

void refuse_other_format(std::string_view text) {
    const auto format = other_format(text);
    if (format.empty()) return;
    auto refusal = fmt::format(
        "This file is {}, not CSV. Save it as CSV in the program that it comes from (in Excel: File, Save As, CSV). "
        "Then send that file.",
        format);
    if (const auto zero = text.find('\0'); zero != text.npos)
        refusal += fmt::format(" If it is text, take the zero byte out of its line {}.",
                               std::ranges::count(text.substr(0, zero), '\n') + 1);
    throw Error(refusal);
}

char given_delimiter(std::string_view delimiter) {
    if (delimiter == "tab" || delimiter == "\\t") return '\t';
    const bool usable = !delimiter.empty() && is_blank(delimiter.substr(1)) &&
                        static_cast<unsigned char>(delimiter[0]) < 0x80 &&
                        std::string_view("\"\r\n").find(delimiter[0]) == std::string_view::npos;
    if (!usable) unreadable(fmt::format("the delimiter '{}' is not one ASCII character (or \"tab\")", delimiter));
    return delimiter[0];
}

// "sep=;" in the first line, which spreadsheet programs obey and do not show. Gives the length of that line.
std::size_t take_told_delimiter(std::string_view text, std::string& delimiter) {
    constexpr std::size_t kLongest = 7;  // with quotes around it
    const auto line = text.substr(0, text.find_first_of("\r\n"));
    if (line.size() > kLongest) return 0;
    const auto told = replace_all(line, "\"", "");
    if (told.size() != 5 || !ascii_iequals(std::string_view(told).substr(0, 4), "sep=")) return 0;
    if (delimiter.empty()) delimiter = told.substr(4);
    return line.size();
}

constexpr std::string_view kDelimiters = ",;\t|";  // the first one is preferred

// How often each possible delimiter stands in one record. Those inside quotes are text.
struct DelimiterCounts {
    std::array<std::size_t, kDelimiters.size()> counts = {};
    std::size_t decimal_commas = 0;  // as in "1,50"

    // The only delimiter of the record, if it has one.
    std::optional<std::size_t> only_one() const {
        const auto first = std::ranges::find_if(counts, [](auto count) { return count > 0; });
        if (first == counts.end() || std::any_of(first + 1, counts.end(), [](auto count) { return count > 0; }))
            return std::nullopt;
        return static_cast<std::size_t>(first - counts.begin());
    }
};

// Counts those of the record with which the text begins, and removes it from there.
DelimiterCounts take_counts(std::string_view& text) {
    DelimiterCounts found;
    bool quoted = false, in_cell = false;
    std::size_t at = 0;
    for (; at < text.size(); ++at) {
        const char c = text[at];
        if (quoted) {
            quoted = c != '"';
            continue;
        }
        if (c == '\n' || c == '\r') break;
        const auto delimiter = kDelimiters.find(c);
        if (delimiter != kDelimiters.npos) ++found.counts[delimiter];
        found.decimal_commas +=
            c == ',' && at > 0 && is_digit(text[at - 1]) && at + 1 < text.size() && is_digit(text[at + 1]);
        // A quote within a cell is text. A doubled one within quotes closes them and opens them again.
        quoted = c == '"' && !in_cell;
        if (c != '"') in_cell = delimiter == kDelimiters.npos;
    }
    text.remove_prefix(at);
    return found;
}

// A table has as many cells in each record, so its delimiter is the one that stands equally often in most of the first
// ones. The only delimiter of the very first record needs no more than half of them.
char detected_delimiter(std::string_view text) {
    constexpr std::size_t kJudgedRecords = 100;
    std::vector<DelimiterCounts> records;
    while (records.size() < kJudgedRecords) {
        text.remove_prefix(std::min(text.find_first_not_of("\r\n"), text.size()));
        if (text.empty()) break;
        records.push_back(take_counts(text));
    }
    if (records.empty()) return kDelimiters[0];
    if (const auto only = records[0].only_one()) {
        const auto alike = std::ranges::count_if(
            records, [&](const auto& record) { return record.counts[*only] == records[0].counts[*only]; });
        if (static_cast<std::size_t>(alike) * 2 > records.size()) return kDelimiters[*only];
    }

    char best = kDelimiters[0];
    std::pair<std::size_t, std::size_t> most;
    for (std::size_t delimiter = 0; delimiter < kDelimiters.size(); ++delimiter) {
        std::map<std::size_t, std::size_t> alike;  // records by how often they have the delimiter
        for (const auto& record : records) {
            const bool decimal = kDelimiters[delimiter] == ',' && record.only_one() != delimiter;
            ++alike[record.counts[delimiter] - (decimal ? record.decimal_commas : 0)];
        }
        alike.erase(0);
        for (const auto& [count, number] : alike) {
            if (std::pair(number, count) <= most) continue;
            most = {number, count};
            best = kDelimiters[delimiter];
        }
    }
    return best;
}

// The work grows with the third power of this.
constexpr std::size_t kMostPieces = 100;

// Whether the text can be one cell, though its quotes are not doubled. Without quotes around it, it holds no delimiter.
bool can_be_cell(std::string_view text, bool holds_delimiter) {
    if (!text.starts_with('"')) return !holds_delimiter;
    const auto inner = trim(text);
    if (inner.size() > 1 && inner.ends_with('"')) return true;
    return !holds_delimiter && std::ranges::count(text, '"') % 2 == 0;
}

std::string cell_text(std::string_view text) {
    const auto inner = trim(text);
    if (!text.starts_with('"') || inner.size() < 2 || !inner.ends_with('"')) return std::string(text);
    return replace_all(inner.substr(1, inner.size() - 2), "\"\"", "\"");
}

// The cells of a line, or of its rest, whose quotes are not doubled, as in "PAY "NOW" Ltd",5. A cell ends at a quote
// before a delimiter, so such a line may be read in several ways. Of the readings with at most so many cells, those
// with most of them count; without cells where these are several, or none.
std::vector<std::string> read_loose_cells(std::string_view line, char delimiter, std::size_t most_cells) {
    // The places where a cell may start, each behind a delimiter, and the end of the line.
    std::vector<std::size_t> starts = {0};
    for (std::size_t at = 0; (at = line.find(delimiter, at)) != line.npos;) starts.push_back(++at);
    const auto pieces = starts.size();
    starts.push_back(line.size() + 1);
    if (pieces > kMostPieces) return {};
    const auto text_between = [&](std::size_t from, std::size_t to) {
        return line.substr(starts[from], starts[to] - 1 - starts[from]);
    };

    // From each start on: in how many ways the rest makes so many cells, and where the first of them ends.
    struct Ways {
        unsigned count = 0;
        std::size_t next = 0;
    };
    std::vector<std::vector<Ways>> ways(pieces + 1, std::vector<Ways>(pieces + 1));
    ways[pieces][0].count = 1;
    for (std::size_t from = pieces; from-- > 0;) {
        for (auto to = from + 1; to <= pieces; ++to) {
            if (!can_be_cell(text_between(from, to), to > from + 1)) continue;
            for (std::size_t cells = 0; cells < pieces; ++cells) {
                if (ways[to][cells].count == 0) continue;
                auto& here = ways[from][cells + 1];
                here = {std::min(here.count + ways[to][cells].count, 2u), to};
            }
        }
    }
    auto cells = std::min(most_cells, pieces);
    while (cells > 0 && ways[0][cells].count == 0) --cells;
    if (ways[0][cells].count != 1) return {};
    std::vector<std::string> read;
    for (std::size_t from = 0; from < pieces; --cells) {
        const auto to = ways[from][cells].next;
        read.push_back(cell_text(text_between(from, to)));
        from = to;
    }
    return read;
}

// Splits a text into records, in place: each cell is moved forward over the delimiters and quotes before it.
class RecordReader {
  public:
    // Leaves out the start of the text, which ends within its first line.
    RecordReader(std::string& text, std::size_t start, char delimiter)
        : start_(text.data()), at_(start_ + start), end_(start_ + text.size()), out_(start_), delimiter_(delimiter) {}

    // Appends where each cell of the next record ends; false when there is none. Empty lines are no records.
    bool next(std::vector<std::uint32_t>& cell_ends) {
        for (; at_ != end_ && is_line_end(*at_); ++at_) line_ += *at_ == '\n' || at_ + 1 == end_ || at_[1] != '\n';
        if (at_ == end_) return false;
        record_line_ = line_;
        unclear_ = at_ < broken_until_;
        for (std::size_t cells = 1; cells <= kMostCellsInLine; ++cells) {
            if (at_ != end_ && *at_ == '"') {
                if (!take_quoted_cell()) {
                    take_loose_cells(cells - 1, cell_ends);
                    return true;
                }
            } else {
                take(skip_plain_text());
            }
            cell_ends.push_back(end_of_cell());
            if (at_ == end_ || *at_ != delimiter_) {
                widest_ = std::max(widest_, cells);
                return true;
            }
            ++at_;
        }
        unreadable(
            fmt::format("line {} has more than {} cells: is '{}' its delimiter?", line_, kMostCellsInLine, delimiter_));
    }

    // Of the record that was read last: the number of its first line, and whether its quotes can be read in two ways.
    std::size_t line() const { return record_line_; }
    bool unclear() const { return unclear_; }

    // The next cell overwrites what was read behind this position.
    void drop_after(std::uint32_t position) { out_ = start_ + position; }

  private:
    static bool is_line_end(char c) { return c == '\n' || c == '\r'; }

    std::uint32_t end_of_cell() const { return static_cast<std::uint32_t>(out_ - start_); }

    void take(std::string_view text) { out_ = std::copy(text.begin(), text.end(), out_); }

    std::string_view skip_plain_text() {
        const char* start = at_;
        while (at_ != end_ && *at_ != delimiter_ && !is_line_end(*at_)) ++at_;
        return {start, at_};
    }

    const char* next_quote(const char* from) const {
        return static_cast<const char*>(std::memchr(from, '"', static_cast<std::size_t>(end_ - from)));
    }

    // False, with nothing taken, when no quote closes the cell or text follows the one that does: then a quote is alone
    // or was not doubled, and what was read as one cell may be whole lines.
    bool take_quoted_cell() {
        const char* const opening = at_;
        const char* closing = next_quote(opening + 1);
        const bool holds_quotes = closing && closing + 1 != end_ && closing[1] == '"';
        while (closing && closing + 1 != end_ && closing[1] == '"') closing = next_quote(closing + 2);
        if (!closing) return false;
        at_ = closing + 1;
        if (const auto rest = skip_plain_text(); !rest.empty() && !is_blank(rest)) {
            at_ = opening;
            return false;
        }
        const std::string_view cell(opening + 1, closing);
        line_ += static_cast<std::size_t>(std::ranges::count(cell, '\n'));
        if (!holds_quotes) {
            take(cell);
            return true;
        }
        for (const char* part = cell.begin();;) {
            const char* quote = next_quote(part);
            take({part, quote});
            if (quote == closing) return true;
            take("\"");
            part = quote + 2;
        }
    }

    // A cell of several lines may hold quotes that are not doubled. The lines up to the quote that closes it are no
    // records. A quote that opens another cell shows that there is none.
    void find_end_of_broken_cell(const char* line_end) {
        const auto is_cell_end = [&](char c) { return c == delimiter_ || is_line_end(c); };
        for (const char* quote = next_quote(line_end); quote; quote = next_quote(quote + 1)) {
            if (is_cell_end(quote[-1])) return;
            if (quote + 1 != end_ && !is_cell_end(quote[1])) continue;
            broken_until_ = quote;
            return;
        }
    }

    // Takes the rest of the line as one reading allows it, or as a single cell where there are more.
    void take_loose_cells(std::size_t cells_before, std::vector<std::uint32_t>& cell_ends) {
        const char* const line_end = std::find_if(at_, end_, is_line_end);
        const auto most = widest_ > cells_before ? widest_ - cells_before : kMostCellsInLine;
        auto cells = read_loose_cells({at_, line_end}, delimiter_, most);
        if (cells.empty()) {
            unclear_ = true;
            cells.emplace_back(at_, line_end);
            if (std::count(at_, line_end, '"') % 2 != 0) find_end_of_broken_cell(line_end);
        }
        at_ = line_end;
        for (const auto& cell : cells) {
            take(cell);
            cell_ends.push_back(end_of_cell());
        }
    }

    char* const start_;
    const char* at_;
    const char* const end_;
    char* out_;
    const char delimiter_;
    std::size_t line_ = 1, record_line_ = 1;
    std::size_t widest_ = 0;  // how many cells a record had
    bool unclear_ = false;
    const char* broken_until_ = nullptr;  // the lines before it may belong to a cell that a lone quote opens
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
    const auto cell = std::string_view(text).substr(start, cell_ends[position] - start);
    // In a formula such as ="00123", spreadsheet programs leave a text as it is.
    const bool is_formula = cell.starts_with("=\"") && cell.size() > 2 && cell.ends_with('"');
    return is_formula ? cell.substr(2, cell.size() - 3) : cell;
}

std::size_t CsvFile::extent(std::size_t index) const {
    auto cells = width(index);
    while (cells > 0 && is_blank(cell(index, cells - 1))) --cells;
    return cells;
}

bool CsvFile::unclear(std::size_t index) const { return std::ranges::binary_search(unclear_rows, index); }

std::string CsvFile::fault(std::size_t index) const {
    if (unclear(index)) return "its quotes can be read in several ways: a quote inside a cell is doubled";
    const auto next = std::ranges::upper_bound(names_again, index, {}, &NamesAgain::row);
    if (next != names_again.begin()) {
        const auto [row, in_order] = next[-1];
        if (row == index) return "the line names the columns again";
        if (!in_order) {
            return fmt::format(
                "line {} names the columns anew, and not like the header: import what stands below it as another file",
                line_number(row));
        }
    }
    // A delimiter inside an unquoted cell has shifted the cells.
    if (width(index) > header.size() && extent(index) > header.size())
        return "the line has more cells than the header: a cell that holds the delimiter needs quotes";
    if (width(index) < least_width)
        return "the line has fewer cells than the header, unlike the others: a delimiter may be missing";
    return {};
}

std::size_t CsvFile::line_number(std::size_t index) const {
    const auto known = std::min(index, first_lines.size() - 1);
    return first_lines[known] + index - known;
}

std::vector<CsvFile::Line> CsvFile::lines(std::size_t first, std::size_t end) const {
    std::vector<Line> lines;
    for (; first < std::min(end, row_count()); ++first)
        lines.push_back({line_number(first), fmt::format("{}", fmt::join(row(first), std::string(1, delimiter)))});
    return lines;
}

std::string told_columns(const std::vector<std::string>& header) {
    constexpr std::size_t kMostCharacters = 4000;
    return abridged(join(header, ", "), kMostCharacters);
}

void require_csv_format(const std::string& bytes) {
    // Without a zero byte there is no zero character.
    const bool is_judged_whole = bytes.find('\0') != bytes.npos;
    refuse_other_format(decode_text(is_judged_whole ? bytes : bytes.substr(0, 2 * kJudgedBytes)).text);
}

CsvFile read_csv_lines(std::string bytes, const CsvFormat& format, const FileWatch& watch) {
    CsvFile csv;
    // DOS programs end a text with this mark.
    if (bytes.ends_with("\n\x1A")) bytes.pop_back();
    auto decoded = decode_text(std::move(bytes), format.encoding, format.earlier_encoding);
    refuse_other_format(decoded.text);
    csv.text = std::move(decoded.text);
    csv.encoding = std::move(decoded.encoding);
    csv.assumed_words = std::move(decoded.assumed_words);
    csv.encoding_is_open = decoded.is_open;

    auto delimiter = format.delimiter;
    const auto start = take_told_delimiter(csv.text, delimiter);
    csv.delimiter = delimiter.empty() ? detected_delimiter(csv.text) : given_delimiter(delimiter);

    const auto delimiters = std::ranges::count(csv.text, csv.delimiter), line_ends = std::ranges::count(csv.text, '\n');
    const auto most_cells = static_cast<std::size_t>(delimiters + line_ends + 1);
    const auto most_rows = static_cast<std::size_t>(line_ends + 1);
    if (watch) watch(csv.size() + sizeof(csv.cell_ends[0]) * (most_cells + most_rows));
    csv.cell_ends.reserve(most_cells);
    csv.row_ends.reserve(most_rows);

    constexpr std::size_t kKnownLines = 1000;
    RecordReader records(csv.text, start, csv.delimiter);
    while (true) {
        const auto cells = csv.cell_ends.size();
        const auto begin = cells == 0 ? 0 : csv.cell_ends.back();
        if (watch) watch(csv.size());
        if (!records.next(csv.cell_ends)) break;
        if (is_blank(std::string_view(csv.text).substr(begin, csv.cell_ends.back() - begin))) {
            csv.cell_ends.resize(cells);
            records.drop_after(begin);
            continue;
        }
        if (records.unclear()) csv.unclear_rows.push_back(csv.row_ends.size());
        csv.row_ends.push_back(static_cast<std::uint32_t>(csv.cell_ends.size()));
        if (csv.first_lines.size() < kKnownLines) csv.first_lines.push_back(records.line());
    }
    if (csv.row_ends.empty()) throw Error("the file has no line");
    return csv;
}

}  // namespace tavro
