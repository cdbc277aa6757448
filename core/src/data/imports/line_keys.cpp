#include "imports/line_keys.h"

#include <fmt/format.h>

#include <algorithm>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "base/text.h"

namespace tavro {

namespace {

constexpr std::size_t kMostNamed = 5;
constexpr std::size_t kPairedColumns = 40;
constexpr std::size_t kFirstLines = 1000;
constexpr std::size_t kMostWholeFiles = 50;

// Tries columns on the lines of one file. Most fail within its first lines.
class KeySearch {
  public:
    explicit KeySearch(const CsvFile& csv) : csv_(csv) {}

    bool tell_apart(std::span<const std::size_t> columns) {
        if (!tell_apart(columns, std::min(kFirstLines, csv_.row_count()))) return false;
        if (csv_.row_count() <= kFirstLines) return true;
        return ++whole_files_ <= kMostWholeFiles && tell_apart(columns, csv_.row_count());
    }
    bool gave_up() const { return whole_files_ > kMostWholeFiles; }

    std::vector<std::string> telling_columns() {
        std::vector<std::string> names;
        for (std::size_t column = 0; column < csv_.header.size() && names.size() < kMostNamed; ++column)
            if (tell_apart({&column, 1})) names.push_back(quoted(column));
        return names;
    }

    // The first two columns that do it together.
    std::vector<std::string> telling_pair() {
        const auto paired = std::min(csv_.header.size(), kPairedColumns);
        for (std::size_t first = 0; first < paired; ++first) {
            for (std::size_t second = first + 1; second < paired; ++second) {
                const std::size_t pair[] = {first, second};
                if (tell_apart(pair)) return {quoted(first), quoted(second)};
            }
        }
        return {};
    }

    bool filled_columns_tell_apart() {
        std::vector<std::size_t> filled;
        for (std::size_t column = 0; column < csv_.header.size(); ++column)
            if (is_filled(column)) filled.push_back(column);
        return tell_apart(filled);
    }

  private:
    std::string quoted(std::size_t column) const { return fmt::format("'{}'", csv_.header[column]); }

    bool is_filled(std::size_t column) const {
        for (std::size_t line = 0; line < csv_.row_count(); ++line)
            if (trim(csv_.cell(line, column)).empty()) return false;
        return true;
    }

    bool tell_apart(std::span<const std::size_t> columns, std::size_t lines) const {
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
    constexpr const char* kLaterFiles =
        "A key also does so in later files, which a date, an amount or a text seldom does alone: take several columns "
        "then.";
    KeySearch search(csv);
    if (const auto names = search.telling_columns(); !names.empty())
        return fmt::format("In this file {} {} the lines apart. {}", join(names, ", "),
                           names.size() == 1 ? "tells" : "each tell", kLaterFiles);
    if (const auto pair = search.telling_pair(); !pair.empty())
        return fmt::format("In this file {} together tell the lines apart. {}", join(pair, " and "), kLaterFiles);
    const bool all_do = search.filled_columns_tell_apart();
    if (search.gave_up()) return {};
    if (all_do) return "Only three or more columns of the file together tell its lines apart.";
    return "Some lines of the file are alike in every column that is filled throughout, so none can be the key: add a "
           "column to the file that numbers its lines, with numbers that no other file has.";
}

}  // namespace tavro
