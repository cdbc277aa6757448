#include "imports/table_bounds.h"

#include <algorithm>
#include <array>
#include <map>
#include <vector>

#include "base/numbers.h"
#include "base/text.h"
#include "imports/cells.h"
#include "imports/dates.h"

namespace tavro {

namespace {

constexpr std::size_t kJudgedRecords = 100;
constexpr std::size_t kJudgedCells = 100;

enum class Kind { blank, text, number, date };

Kind kind_of(std::string_view cell) {
    cell = trim(cell);
    if (cell.empty() || names_no_value(cell) || ascii_iequals(cell, "nan")) return Kind::blank;
    if (cell.find_first_of("0123456789") == cell.npos) return Kind::text;
    if (DateSigns().learn(cell)) return Kind::date;
    return NumberSigns().learn(without_unit(cell).number) ? Kind::number : Kind::text;
}

struct Record {
    std::vector<Kind> kinds = {};  // of the first cells
    std::size_t width = 0;         // how many cells it has
    std::size_t extent = 0;        // the same without the empty ones at its end
    std::size_t filled = 0;

    Kind kind(std::size_t column) const { return column < kinds.size() ? kinds[column] : Kind::blank; }
    bool has(Kind kind) const { return std::ranges::find(kinds, kind) != kinds.end(); }
};

Record judged(const CsvFile& records, std::size_t index) {
    Record record{.width = records.width(index)};
    for (std::size_t column = 0; column < record.width; ++column) {
        const auto cell = records.cell(index, column);
        if (column < kJudgedCells) record.kinds.push_back(kind_of(cell));
        if (is_blank(cell)) continue;
        ++record.filled;
        record.extent = column + 1;
    }
    return record;
}

bool is_year(std::string_view cell) {
    const auto number = parse_integer(trim(cell));
    return number && *number >= 1900 && *number < 2100;
}

// Whether the numbers of a record can name the columns below them: years above other numbers, or whole numbers with the
// same step from each to the next, such as hours, sizes or days.
bool numbers_name_columns(const CsvFile& records, std::size_t index, const Record& record) {
    std::vector<std::int64_t> numbers;
    bool years = true;
    for (std::size_t column = 0; column < record.kinds.size(); ++column) {
        if (record.kinds[column] != Kind::number) continue;
        const auto name = records.cell(index, column);
        const auto below = index + 1 < records.row_count() ? records.cell(index + 1, column) : std::string_view();
        const auto number = parse_integer(trim(name));
        if (!number || kind_of(below) == Kind::text) return false;
        years &= is_year(name) && kind_of(below) == Kind::number && !is_year(below);
        numbers.push_back(*number);
    }
    if (years || numbers.size() < 2) return years;
    const auto step = numbers[1] - numbers[0];
    for (std::size_t i = 1; i < numbers.size(); ++i)
        if (numbers[i] - numbers[i - 1] != step) return false;
    return step == 1 || step == -1 || (step != 0 && numbers.size() > 2);
}

// Goes through the first records for the one that names the columns.
class HeaderSearch {
  public:
    explicit HeaderSearch(const CsvFile& records) : file_(records) {
        for (std::size_t i = 0; i < std::min(kJudgedRecords, records.row_count()); ++i)
            records_.push_back(judged(records, i));
    }

    const std::vector<Record>& records() const { return records_; }

    std::optional<std::size_t> header() const {
        std::optional<std::size_t> best;
        if (can_name(0)) best = 0;
        for (std::size_t i = 1; i + 1 < records_.size(); ++i)
            if (can_name(i) && names_values(i) && is_wider(i, best) && !follows_rows(i, best)) best = i;
        // A title above a table of texts.
        if (best && is_title(*best)) {
            while (++*best < records_.size() && is_title(*best)) continue;
            if (*best == records_.size() || !can_name(*best)) return std::nullopt;
        }
        return best && !is_too_narrow(*best) ? best : std::nullopt;
    }

    // How many cells most records have from this one on; of equally frequent numbers the greater one.
    std::size_t usual(std::size_t Record::*size, std::size_t from) const {
        std::map<std::size_t, std::size_t> counts;
        for (auto i = from; i < records_.size(); ++i) ++counts[records_[i].*size];
        std::pair<std::size_t, std::size_t> most;
        for (const auto& count : counts)
            if (count.second >= most.second) most = count;
        return most.first;
    }

    // One cell alone where the records below have more of them.
    bool is_title(std::size_t index) const {
        return records_[index].filled == 1 && records_[index].extent < usual(&Record::extent, index + 1);
    }

  private:
    bool can_name(std::size_t index) const {
        const auto& record = records_[index];
        return record.has(Kind::text) && !record.has(Kind::date) &&
               (!record.has(Kind::number) || numbers_name_columns(file_, index, record));
    }

    bool names_values(std::size_t index) const {
        const auto &names = records_[index], &next = records_[index + 1];
        for (std::size_t column = 0; column < names.kinds.size(); ++column)
            if (names.kinds[column] == Kind::text && next.kind(column) > Kind::text) return true;
        return false;
    }

    bool is_wider(std::size_t index, std::optional<std::size_t> best) const {
        return !best || records_[index].extent > records_[*best].extent;
    }

    // Whether records above are rows: of the best header so far or, without one, of the table that would begin here.
    // Banks write balances with their dates above the header, in lines that fit neither.
    bool follows_rows(std::size_t index, std::optional<std::size_t> best) const {
        return std::any_of(records_.begin(), records_.begin() + static_cast<std::ptrdiff_t>(index), [&](auto& above) {
            const bool fits = best ? above.extent <= records_[*best].extent : above.extent * 2 > records_[index].extent;
            return above.has(Kind::date) && above.has(Kind::number) && fits;
        });
    }

    bool is_too_narrow(std::size_t index) const {
        const auto below = records_.begin() + static_cast<std::ptrdiff_t>(index) + 1;
        const auto wider = std::count_if(below, records_.end(),
                                         [&](const Record& record) { return record.extent > records_[index].width; });
        return wider * 2 > records_.end() - below;
    }

    const CsvFile& file_;
    std::vector<Record> records_ = {};
};

// Totals and remarks below dated rows begin with a word, have no date, fewer cells than any row, and no words where the
// rows have theirs.
std::size_t end_of_rows(const CsvFile& file, const std::vector<Record>& records, std::size_t first) {
    std::size_t most_filled = 0, least_filled = kJudgedCells;
    for (auto i = first; i < records.size(); ++i) most_filled = std::max(most_filled, records[i].filled);
    int dated = 0;                             // how many more rows have a date than have none
    std::array<int, kJudgedCells> words = {};  // by column: how many more cells hold words than dates or numbers
    for (auto i = first; i < records.size(); ++i) {
        const auto& record = records[i];
        if (record.filled * 2 <= most_filled + 1) continue;
        least_filled = std::min(least_filled, record.filled);
        dated += record.has(Kind::date) ? 1 : -1;
        for (std::size_t column = 0; column < record.kinds.size(); ++column)
            words[column] += record.kinds[column] == Kind::text ? 1 : record.kinds[column] > Kind::text ? -1 : 0;
    }
    auto last = file.row_count();
    if (dated <= 0) return last;

    const auto is_row = [&](const Record& record) {
        const auto label = std::ranges::find_if(record.kinds, [](Kind kind) { return kind != Kind::blank; });
        if (record.filled >= least_filled || record.has(Kind::date)) return true;
        if (label == record.kinds.end() || *label != Kind::text) return true;
        for (std::size_t column = 0; column < record.kinds.size(); ++column)
            if (record.kinds[column] == Kind::text && words[column] > 0) return true;
        return false;
    };
    const auto least = std::max(first, last - std::min(last, kJudgedRecords));
    while (last > least && !is_row(judged(file, last - 1))) --last;
    return last;
}

}  // namespace

TableBounds find_table(const CsvFile& records) {
    const HeaderSearch search(records);
    TableBounds table{.header = search.header(), .first = 0, .last = 0, .columns = 0};
    if (table.header) {
        table.first = *table.header + 1;
        table.columns = search.records()[*table.header].width;
    } else {
        const auto has_values = [](const Record& record) { return record.has(Kind::date) || record.has(Kind::number); };
        const auto first = std::ranges::find_if(search.records(), has_values);
        if (first != search.records().end()) table.first = static_cast<std::size_t>(first - search.records().begin());
        table.columns = search.usual(&Record::width, table.first);
    }
    table.last = end_of_rows(records, search.records(), table.first);
    return table;
}

}  // namespace tavro
