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
    std::size_t filled = 0;
    std::size_t extent = 0;  // how many cells it has without the empty ones at its end
};

Record judged(const CsvFile& records, std::size_t index) {
    Record record;
    for (std::size_t column = 0; column < records.width(index); ++column) {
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

    // A column whose cells are mostly texts takes everything.
    bool takes(Kind kind) const {
        if (kind == blank || cells[text] >= cells[number] + cells[date]) return true;
        return kind != text && cells[kind] > 0;
    }
};

bool is_year(double number) { return number >= 1900 && number < 2100 && std::trunc(number) == number; }

// Sizes, hours and years stand in their order above the columns that they name. A fraction does so in a row of them.
bool can_name_columns(const std::vector<double>& numbers) {
    const bool whole = std::ranges::all_of(numbers, [](double number) { return std::trunc(number) == number; });
    const bool ascend = std::ranges::adjacent_find(numbers, std::greater_equal()) == numbers.end();
    const bool descend = std::ranges::adjacent_find(numbers, std::less_equal()) == numbers.end();
    const bool negative = std::ranges::any_of(numbers, [](double number) { return number < 0; });
    return !negative && (whole ? ascend || descend : ascend && numbers.size() > 1);
}

// Whether numbers differ from all below them as names do from values: they are years and most of the others are none,
// or the gap between both is greater than the differences on either side.
bool are_apart(const std::vector<double>& names, const std::vector<double>& values) {
    if (std::ranges::all_of(names, is_year))
        return static_cast<std::size_t>(std::ranges::count_if(values, is_year)) * 2 < values.size();
    const auto [first, last] = std::ranges::minmax(names);
    const auto [least, greatest] = std::ranges::minmax(values);
    return names.size() > 1 && std::max(first - greatest, least - last) > std::max(last - first, greatest - least);
}

// The first records of a file, among which the header stands.
class Beginning {
  public:
    explicit Beginning(const CsvFile& file) : file_(file) {
        std::map<std::size_t, std::size_t> cells;  // by the extent of their records
        for (std::size_t i = 0; i < std::min(kJudgedRecords, file.row_count()); ++i) {
            records_.push_back(judged(file, i));
            const auto extent = records_.back().extent;
            if ((cells[extent] += extent) > cells[extent_] || (cells[extent] == cells[extent_] && extent > extent_))
                extent_ = extent;
        }
    }

    TableStart find() const {
        std::size_t widest = 0;
        while (widest < records_.size() && (!is_as_wide(widest) || meaning_of(widest) == Meaning::neither)) ++widest;
        if (widest == records_.size()) return below({});

        const auto meaning = meaning_of(widest);
        if (meaning == Meaning::names) {
            auto table = below(widest);
            // The names may be a title with commas, where most of the first row looks like names.
            if (!table.other && is_as_wide(table.first) && words_above_values(table.first) > 0.5)
                table.other = table.first;
            return table;
        }
        if (const auto narrower = header_before(widest)) {
            const auto has_more = [&](const auto& record) { return record.extent > file_.width(*narrower); };
            return below(std::ranges::count_if(records_, has_more) * 2 > std::ssize(records_) ? Header() : narrower);
        }
        auto table = below({});
        if (meaning == Meaning::either) table.other = widest;
        return table;
    }

    // The table with this header.
    TableStart below(const Header& header) const {
        const auto columns = columns_below(header.value_or(0));
        if (!header) {
            std::size_t first = 0;
            while (first + 1 < records_.size() && !is_as_wide(first) && !fits(first, columns)) ++first;
            return {.header = {}, .first = first, .columns = std::max(extent_, file_.width(first))};
        }
        TableStart table{.header = header, .first = *header + 1, .columns = file_.width(*header)};
        // "°C" and "hh:mm" may stand below the names, above numbers and times.
        while (words_above_values(table.first) == 1) ++table.first;
        // Another export may stand above, which has one column less.
        for (std::size_t i = 0; i < std::min(*header, records_.size()) && !table.other; ++i)
            if (records_[i].extent * 2 > extent_ && fits(i, columns)) table.other = header_before(*header);
        return table;
    }

  private:
    enum class Meaning { names, row, either, neither };

    bool is_as_wide(std::size_t index) const { return index < records_.size() && records_[index].extent >= extent_; }

    std::vector<Column> columns_below(std::size_t index) const {
        std::vector<Column> columns(kJudgedCells);
        for (auto i = index + 1; i < records_.size(); ++i)
            for (std::size_t column = 0; column < records_[i].kinds.size(); ++column)
                ++columns[column].cells[records_[i].kinds[column]];
        return columns;
    }

    // Whether the record can be a row of these columns. A word alone is a title, unless there is one column.
    bool fits(std::size_t index, const std::vector<Column>& columns) const {
        const auto& [kinds, filled, extent] = records_[index];
        for (std::size_t column = 0; column < kinds.size(); ++column)
            if (!columns[column].takes(kinds[column])) return false;
        return filled > 1 || extent >= extent_ || std::ranges::max(kinds) > text;
    }

    // The share of a record's cells above numbers and dates, where it holds nothing but words.
    double words_above_values(std::size_t index) const {
        if (index >= records_.size() || std::ranges::max(records_[index].kinds) != text) return 0;
        const auto columns = columns_below(index);
        double words = 0, above_values = 0;
        for (std::size_t column = 0; column < records_[index].kinds.size(); ++column) {
            words += records_[index].kinds[column] == text;
            above_values += !columns[column].takes(records_[index].kinds[column]);
        }
        return above_values / words;
    }

    Header header_before(std::size_t end) const {
        for (std::size_t i = 0; i < std::min(end, records_.size()); ++i)
            if (records_[i].filled > 1 && meaning_of(i) == Meaning::names) return i;
        return {};
    }

    // What a record is to those below it. Its names may be numbers and dates where those below are of another kind or
    // range.
    Meaning meaning_of(std::size_t index) const {
        const auto& kinds = records_[index].kinds;
        if (index > 0 && index + 1 == records_.size())
            return std::ranges::max(kinds) > text ? Meaning::row : Meaning::names;
        const auto columns = columns_below(index);
        bool can_be_row = true, can_name = true;
        std::vector<double> numbers, alike, values;
        for (std::size_t column = 0; column < kinds.size(); ++column) {
            const auto kind = kinds[column];
            can_be_row &= columns[column].takes(kind);
            if (kind == date) can_name &= columns[column].cells[date] == 0;
            if (kind != number) continue;
            numbers.push_back(parse_number(trim(file_.cell(index, column))).value_or(-1));
            if (columns[column].cells[number] == 0) continue;
            alike.push_back(numbers.back());
            for (auto i = index + 1; i < records_.size(); ++i)
                if (const auto value = read_lone_number(without_unit(trim(file_.cell(i, column))).number))
                    values.push_back(*value);
        }
        if (!can_name || !can_name_columns(numbers)) return can_be_row ? Meaning::row : Meaning::neither;
        const bool is_sure = values.empty() || are_apart(alike, values) || (index == 0 && !can_be_row);
        return is_sure ? Meaning::names : Meaning::either;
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
