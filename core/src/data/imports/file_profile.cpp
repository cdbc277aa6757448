#include "imports/file_profile.h"

#include <algorithm>

#include "base/text.h"
#include "imports/files.h"

namespace tavro {

namespace {

constexpr std::size_t kSampleRows = 5;
constexpr std::size_t kShownCharacters = 2000;

std::string shown(std::string_view cell) { return abridged(cell, kShownCharacters); }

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

Json csv_profile(std::string_view file, std::string_view name, const CsvFile& csv) {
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

Json file_profile(const Caller& caller, std::string_view file, std::string_view delimiter) {
    refuse_under_policy(caller.sight());
    require_right(caller.person, "read");
    auto stored = load_visible_file(*store_reader(caller.store), caller.person, file);
    return csv_profile(file, stored.name, read_csv_file(std::move(stored.bytes), delimiter));
}

}  // namespace tavro
