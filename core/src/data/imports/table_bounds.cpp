#include "imports/table_bounds.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <set>
#include <vector>

#include "base/ascii.h"
#include "base/numbers.h"
#include "base/text.h"
#include "imports/cell_kinds.h"

namespace tavro {

namespace {

constexpr std::size_t kJudged = 100;  // records, and cells of each

using enum CellKind;

struct Record {
    std::vector<CellKind> kinds = {};  // of the first cells
    std::size_t filled = 0;
    std::size_t extent = 0;  // how many cells it has without the empty ones at its end
};

Record judged(const CsvFile& records, std::size_t index) {
    Record record;
    for (std::size_t column = 0; column < records.width(index); ++column) {
        const auto cell = records.cell(index, column);
        if (column < kJudged) record.kinds.push_back(cell_kind(cell));
        if (is_blank(cell)) continue;
        ++record.filled;
        record.extent = column + 1;
    }
    return record;
}

// How many cells of a column are of each kind.
struct Column {
    std::array<std::size_t, 4> cells = {};

    void add(CellKind kind) { ++cells[static_cast<std::size_t>(kind)]; }
    std::size_t count(CellKind kind) const { return cells[static_cast<std::size_t>(kind)]; }
    bool is_mostly(CellKind kind) const { return count(kind) * 2 > count(text) + count(number) + count(date); }
    // A column whose cells are mostly texts takes everything.
    bool takes(CellKind kind) const {
        return kind == blank || count(text) >= count(number) + count(date) || (kind != text && count(kind) > 0);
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
        for (std::size_t i = 0; i < std::min(kJudged, file.row_count()); ++i) {
            records_.push_back(judged(file, i));
            cells[records_.back().extent] += records_.back().extent;
        }
        std::size_t most = 0;
        for (const auto& [extent, count] : cells) {
            // Remarks of one cell may outnumber the rows.
            if (count * (extent_ == 1 ? extent : 1) < most) continue;
            extent_ = extent;
            most = count;
        }
    }

    TableStart find() const {
        for (std::size_t i = 0; i < records_.size(); ++i) {
            const auto [can_name, can_be_row] = is_as_wide(i) ? meaning_of(i) : Meaning();
            if (!can_name && !can_be_row) continue;
            if (!can_be_row) {
                auto table = below(i);
                if (const auto names = names_instead_of(i)) {
                    // Columns of several days or sizes have the same unit, so these are names below a period.
                    if (*names == i + 1 && values_in(i) > 1 && words_above_values(*names) == 1) continue;
                    table.other = names;
                }
                return table;
            }
            const auto narrower = header_before(i);
            const auto has_more = [&](const auto& record) { return record.extent > file_.width(*narrower); };
            if (narrower && std::ranges::count_if(records_, has_more) * 2 <= std::ssize(records_))
                return below(narrower);
            if (records_[i].extent > extent_) continue;
            auto table = below({});
            if (can_name && !narrower) table.other = table.first;
            return table;
        }
        return below({});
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
            if (records_[i].extent * 2 > extent_ && records_[i].extent <= table.columns && fits(i, columns))
                table.other = header_before(*header);
        return table;
    }

  private:
    // What a record can be to those below it.
    struct Meaning {
        bool names = false, row = false;
    };

    bool is_as_wide(std::size_t index) const { return index < records_.size() && records_[index].extent >= extent_; }

    std::vector<Column> columns_below(std::size_t index) const {
        std::vector<Column> columns(kJudged);
        for (auto i = index + 1; i < records_.size(); ++i)
            for (std::size_t column = 0; column < records_[i].kinds.size(); ++column)
                columns[column].add(records_[i].kinds[column]);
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

    // What seem to be names may be a title with commas, a period, or belong to a smaller table above. Then a record
    // below has another word for each column, as no line of units has.
    Header names_instead_of(std::size_t index) const {
        const bool has_digits =
            std::ranges::any_of(file_.row(index), [](auto cell) { return !is_blank(cell) && is_digit(trim(cell)[0]); });
        for (auto i = index + 1; i < records_.size(); ++i) {
            if (!has_a_word_for_each_column(i)) continue;
            const auto above_values = words_above_values(i);
            const bool is_next = i == index + 1;
            if (above_values == 1 && (has_digits || !is_next) && file_.row(i) != file_.row(index)) return i;
            if (is_next && above_values > 0.5 && above_values < 1) return i;
            if (is_next && values_in(index) > 0 && !shares_words_with_rows(i)) return i;
        }
        return {};
    }

    bool has_a_word_for_each_column(std::size_t index) const {
        if (records_[index].filled < extent_ || values_in(index) > 0) return false;
        std::set<std::string_view> words;
        const auto is_new = [&](auto cell) { return is_blank(cell) || words.insert(trim(cell)).second; };
        return std::ranges::all_of(file_.row(index), is_new);
    }

    std::ptrdiff_t values_in(std::size_t index) const {
        return std::ranges::count_if(records_[index].kinds, [](auto kind) { return kind > text; });
    }

    Header header_before(std::size_t end) const {
        for (std::size_t i = 0; i < std::min(end, records_.size()); ++i) {
            const auto [can_name, can_be_row] = records_[i].filled > 1 ? meaning_of(i) : Meaning();
            if (can_name && !can_be_row) return i;
        }
        return {};
    }

    // Whether a word stands again in its column, and not because the whole record does, as where exports are joined.
    bool shares_words_with_rows(std::size_t index) const {
        const auto& [kinds, filled, extent] = records_[index];
        for (auto i = index + 1; i < records_.size(); ++i) {
            std::size_t shared = 0;
            for (std::size_t column = 0; column < kinds.size(); ++column)
                shared += kinds[column] == text && trim(file_.cell(i, column)) == trim(file_.cell(index, column));
            if (shared > 0 && shared < filled) return true;
        }
        return false;
    }

    // Names may be numbers and dates too, where those below are of another kind or range.
    Meaning meaning_of(std::size_t index) const {
        const auto& kinds = records_[index].kinds;
        const bool has_values = std::ranges::max(kinds) > text;
        if (index > 0 && index + 1 == records_.size()) return {.names = !has_values, .row = has_values};
        const auto columns = columns_below(index);
        // Above the names of the rows a header may be empty, where no row is.
        const bool has_corner = kinds[0] == blank && columns[0].count(blank) == 0;
        std::size_t misfits = has_corner;
        bool can_name = true;
        std::vector<double> numbers, values;  // both of columns that hold numbers
        for (std::size_t column = 0; column < kinds.size(); ++column) {
            misfits += !columns[column].takes(kinds[column]);
            if (kinds[column] == date) can_name &= !columns[column].is_mostly(date);
            if (kinds[column] != number || columns[column].count(number) == 0) continue;
            numbers.push_back(parse_number(trim(file_.cell(index, column))).value_or(-1));
            for (auto i = index + 1; i < records_.size(); ++i)
                if (const auto value = read_lone_number(without_unit(trim(file_.cell(i, column))).number))
                    values.push_back(*value);
        }
        if (!can_name || !can_name_columns(numbers)) return {.names = false, .row = misfits == 0};
        // A row may hold one number among texts, or one word among numbers of which two are in order by chance.
        const bool is_sure = values.empty()
                                 ? misfits > 0 || (values_in(index) != 1 && !shares_words_with_rows(index))
                                 : are_apart(numbers, values) ||
                                       (index == 0 && (has_corner || (misfits > 0 && misfits + numbers.size() > 3)));
        return {.names = true, .row = !is_sure};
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
