#include "imports/line_keys.h"

#include <fmt/format.h>

#include <algorithm>
#include <functional>
#include <initializer_list>
#include <vector>

#include "base/text.h"

namespace tavro {

namespace {

constexpr std::size_t kPairedColumns = 40;
constexpr std::size_t kFirstLines = 1000;
constexpr std::size_t kMostWholeFiles = 50;

// Tries columns on the lines of one file. Most fail within its first lines.
class KeySearch {
  public:
    explicit KeySearch(const CsvFile& csv) : csv_(csv) {}

    bool tell_apart(std::initializer_list<std::size_t> columns) {
        if (!tell_apart(columns, std::min(kFirstLines, csv_.row_count()))) return false;
        if (csv_.row_count() <= kFirstLines) return true;
        return ++whole_files_ <= kMostWholeFiles && tell_apart(columns, csv_.row_count());
    }
    bool gave_up() const { return whole_files_ > kMostWholeFiles; }

  private:
    bool tell_apart(std::initializer_list<std::size_t> columns, std::size_t lines) const {
        std::vector<std::size_t> keys;
        keys.reserve(lines);
        for (std::size_t line = 0; line < lines; ++line) {
            std::size_t key = 0;
            for (const auto column : columns) {
                const auto cell = trim(csv_.cell(line, column));
                if (cell.empty()) return false;
                key = key * 0x9E3779B97F4A7C15 + std::hash<std::string_view>()(cell);
            }
            keys.push_back(key);
        }
        std::ranges::sort(keys);
        return std::ranges::adjacent_find(keys) == keys.end();
    }

    const CsvFile& csv_;
    std::size_t whole_files_ = 0;
};

}  // namespace

std::string key_advice(const CsvFile& csv) {
    KeySearch search(csv);
    const auto& names = csv.header;
    for (std::size_t column = 0; column < names.size(); ++column)
        if (search.tell_apart({column}))
            return fmt::format("The file's column '{}' tells its lines apart.", names[column]);

    const auto paired = std::min(names.size(), kPairedColumns);
    for (std::size_t first = 0; first < paired; ++first)
        for (std::size_t second = first + 1; second < paired; ++second)
            if (search.tell_apart({first, second}))
                return fmt::format("The file's columns '{}' and '{}' together tell its lines apart.", names[first],
                                   names[second]);
    if (search.gave_up()) return {};
    return fmt::format(
        "No column of the file and no pair of {} tells its lines apart, so none can be the key: add a column to the "
        "file that numbers its lines.",
        paired < names.size() ? fmt::format("its first {}", paired) : "columns");
}

}  // namespace tavro
