#include "imports/table_bounds.h"

#include <re2/re2.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <vector>

#include "base/ascii.h"
#include "base/numbers.h"
#include "base/text.h"
#include "imports/dates.h"

namespace tavro {

namespace {

constexpr std::size_t kJudgedRecords = 100;
constexpr std::size_t kJudgedCells = 100;

enum Kind : std::size_t { blank, text, number, date };

Kind kind_of(std::string_view cell) {
    static constexpr std::array<std::string_view, 5> kNoValue = {"null", "none", "nan", "n/a", "na"};
    const auto is_sign = [](char c) { return static_cast<unsigned char>(c) < 0x80 && !is_alnum(c); };
    cell = trim(cell);
    if (std::ranges::all_of(cell, is_sign)) return blank;
    if (std::ranges::any_of(kNoValue, [&](auto word) { return ascii_iequals(cell, word); })) return blank;
    if (cell.find_first_of("0123456789") == cell.npos) return text;
    static const RE2 kMonthOrTime(
        R"((19|20)\d\d[-/](0[1-9]|1[0-2])|(0[1-9]|1[0-2])[-/.](19|20)\d\d|\d\d?:\d\d(:\d\d)?)");
    if (RE2::FullMatch(cell, kMonthOrTime) || DateSigns().learn(cell)) return date;
    return NumberSigns().learn(without_unit(cell).number) ? number : text;
}

struct Record {
    std::vector<Kind> kinds = {};  // of the first cells
    std::size_t width = 0;         // how many cells it has
    std::size_t extent = 0;        // the same without the empty ones at its end
    std::size_t filled = 0;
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

// How many cells of a column are of each kind.
struct Column {
    std::array<std::size_t, 4> cells = {};

    bool is_empty() const { return cells[text] + cells[number] + cells[date] == 0; }
    // A column whose cells are mostly texts takes everything.
    bool takes(Kind kind) const {
        if (kind == blank || cells[text] >= cells[number] + cells[date]) return true;
        return kind != text && cells[kind] > 0;
    }
};

struct Span {
    double least = INFINITY, greatest = -INFINITY;

    void add(double value) { least = std::min(least, value), greatest = std::max(greatest, value); }
    double size() const { return greatest - least; }
};

bool is_year(double number) { return number >= 1900 && number < 2100 && std::trunc(number) == number; }

// The first records of a file, among which the header stands.
class Beginning {
  public:
    explicit Beginning(const CsvFile& file) : file_(file) {
        for (std::size_t i = 0; i < std::min(kJudgedRecords, file.row_count()); ++i)
            records_.push_back(judged(file, i));
        const auto alone = std::ranges::count(records_, 1u, &Record::filled);
        extent_ = static_cast<std::size_t>(alone) * 2 > records_.size() ? 1 : usual(&Record::extent, 0);
    }

    TableStart find() const {
        for (std::size_t i = 0; i < records_.size(); ++i) {
            if (!is_as_wide(i)) continue;
            const auto meaning = meaning_of(i);
            if (meaning == Meaning::neither) continue;
            if (meaning == Meaning::names) {
                auto table = below(i);
                const auto columns = columns_below(i);
                for (std::size_t above = 0; above < i && !table.other; ++above)
                    if (fits(above, columns) && records_[above].extent * 2 > extent_) table.other = narrower_header(i);
                if (!table.other && is_another_header(table.first)) table.other = table.first;
                return table;
            }
            const auto narrower = narrower_header(i);
            if (narrower && !is_too_narrow(*narrower)) return below(narrower);
            auto table = below({});
            if (meaning == Meaning::either && !narrower) table.other = i;
            return table;
        }
        return below({});
    }

    // The table with this header.
    TableStart below(const Header& header) const {
        if (!header) {
            const auto columns = columns_below(0);
            std::size_t first = 0;
            while (first + 1 < records_.size() && !is_as_wide(first) && !fits(first, columns)) ++first;
            return {.header = {}, .first = first, .columns = usual(&Record::width, first)};
        }
        auto first = *header + 1;
        while (first + 1 < records_.size() && is_line_of_units(first)) ++first;
        return {.header = header, .first = first, .columns = file_.width(*header)};
    }

  private:
    enum class Meaning { names, row, either, neither };

    // How many cells most records have from this one on; of equally frequent numbers the greater one.
    std::size_t usual(std::size_t Record::*size, std::size_t from) const {
        std::map<std::size_t, std::size_t> counts;
        for (auto i = from; i < records_.size(); ++i)
            if (records_[i].filled > 1) ++counts[records_[i].*size];
        std::pair<std::size_t, std::size_t> most;
        for (const auto& count : counts)
            if (count.second >= most.second) most = count;
        return most.first;
    }

    std::vector<Column> columns_below(std::size_t index) const {
        std::vector<Column> columns(kJudgedCells);
        for (auto i = index + 1; i < records_.size(); ++i)
            for (std::size_t column = 0; column < records_[i].kinds.size(); ++column)
                ++columns[column].cells[records_[i].kinds[column]];
        return columns;
    }

    bool is_as_wide(std::size_t index) const { return records_[index].extent >= extent_; }
    bool is_title(std::size_t index) const { return records_[index].filled == 1 && !is_as_wide(index); }

    bool is_too_narrow(std::size_t index) const {
        const auto rows = records_.begin() + static_cast<std::ptrdiff_t>(index) + 1;
        const auto wider = std::count_if(
            rows, records_.end(), [&](const Record& record) { return record.extent > records_[index].width; });
        return wider * 2 > records_.end() - rows;
    }

    bool fits(std::size_t index, const std::vector<Column>& columns) const {
        const auto& kinds = records_[index].kinds;
        for (std::size_t column = 0; column < kinds.size(); ++column)
            if (!columns[column].takes(kinds[column])) return false;
        return !is_title(index);
    }

    // "°C" and "hh:mm" stand below the names, above numbers and times.
    bool is_line_of_units(std::size_t index) const {
        const auto columns = columns_below(index);
        const auto& kinds = records_[index].kinds;
        for (std::size_t column = 0; column < kinds.size(); ++column)
            if (kinds[column] != blank && columns[column].takes(kinds[column])) return false;
        return extent_ > 1;
    }

    // Whether the first row has words alone, though numbers or dates stand below some: then the names may be a title.
    bool is_another_header(std::size_t row) const {
        return row < records_.size() && is_as_wide(row) && std::ranges::max(records_[row].kinds) == text &&
               !fits(row, columns_below(row));
    }

    Header narrower_header(std::size_t end) const {
        for (std::size_t i = 0; i < end; ++i)
            if (!is_title(i) && meaning_of(i) == Meaning::names) return i;
        return {};
    }

    // What a record is to those below it. Names may be numbers and dates, where those below are of another kind or range.
    Meaning meaning_of(std::size_t index) const {
        const auto columns = columns_below(index);
        const auto& kinds = records_[index].kinds;
        bool can_be_row = true, can_name = true;
        std::vector<double> numbers;
        std::vector<std::size_t> above_numbers;
        for (std::size_t column = 0; column < kinds.size(); ++column) {
            const auto kind = kinds[column];
            if (kind == blank || columns[column].is_empty()) continue;
            const bool is_alike = columns[column].cells[kind] > 0;
            can_be_row &= columns[column].takes(kind);
            if (kind == date && is_alike) can_name = false;
            if (kind != number) continue;
            numbers.push_back(parse_number(trim(file_.cell(index, column))).value_or(-1));
            if (is_alike) above_numbers.push_back(column);
        }
        can_name &= ascend(numbers);
        if (index > 0 && index + 1 == records_.size())
            return std::ranges::max(kinds) > text ? Meaning::row : Meaning::names;
        if (!can_name) return can_be_row ? Meaning::row : Meaning::neither;
        if (!can_be_row || above_numbers.empty() || are_apart(index, above_numbers)) return Meaning::names;
        return Meaning::either;
    }

    // Sizes and hours that name columns ascend, and years may descend too.
    static bool ascend(const std::vector<double>& numbers) {
        const bool fraction_alone = numbers.size() == 1 && std::trunc(numbers[0]) != numbers[0];
        if (fraction_alone || std::ranges::any_of(numbers, [](double number) { return number < 0; })) return false;
        if (std::ranges::adjacent_find(numbers, std::greater_equal()) == numbers.end()) return true;
        return std::ranges::all_of(numbers, is_year) &&
               std::ranges::adjacent_find(numbers, std::less_equal()) == numbers.end();
    }

    // Whether the numbers of a record differ from all below them as names differ from values: years stand above other
    // numbers, or the gap between both is greater than the differences on either side.
    bool are_apart(std::size_t index, const std::vector<std::size_t>& columns) const {
        Span names, values;
        bool years = true;
        std::ptrdiff_t other_values = 0;  // how many more values are no years than are some
        for (const auto column : columns) {
            const auto name = parse_number(trim(file_.cell(index, column))).value_or(-1);
            names.add(name);
            years &= is_year(name);
            for (auto i = index + 1; i < records_.size(); ++i) {
                const auto value = read_lone_number(without_unit(trim(file_.cell(i, column))).number);
                if (!value) continue;
                values.add(*value);
                other_values += is_year(*value) ? -1 : 1;
            }
        }
        const auto gap = std::max(names.least - values.greatest, values.least - names.greatest);
        return years ? other_values > 0 : columns.size() > 1 && gap > std::max(names.size(), values.size());
    }

    const CsvFile& file_;
    std::vector<Record> records_ = {};
    std::size_t extent_ = 0;  // how many cells most records fill
};

}  // namespace

TableStart find_table(const CsvFile& records, const std::optional<Header>& told) {
    const Beginning beginning(records);
    return told ? beginning.below(*told) : beginning.find();
}

}  // namespace tavro
