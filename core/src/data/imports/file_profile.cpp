#include "imports/file_profile.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "base/text.h"
#include "imports/file_signs.h"
#include "imports/files.h"

namespace tavro {

namespace {

constexpr std::size_t kSampleRows = 5;
constexpr std::size_t kOuterLines = 20;
constexpr std::size_t kOuterCharacters = 200;
constexpr std::size_t kShownColumns = 500;  // a table takes no more
constexpr std::size_t kColumnCharacters = 200;

// The cells of a wide file are shown shorter, so that all of them together stay readable.
std::string shown(const CsvFile& csv, std::string_view cell) {
    constexpr std::size_t kAllCells = 100'000, kShortest = 40, kLongest = 2000;
    const auto cells = std::max<std::size_t>(csv.header.size(), 1) * (kSampleRows + 1);
    return abridged(cell, std::clamp(kAllCells / cells, kShortest, kLongest));
}

Json outer_lines(const std::vector<CsvFile::Line>& lines) {
    Json shown_lines = Json::array();
    for (const auto& [number, text] : lines) {
        if (shown_lines.size() == kOuterLines) {
            shown_lines.push_back({{"more", lines.size() - kOuterLines}});
            break;
        }
        shown_lines.push_back({{"line", number}, {"text", abridged(text, kOuterCharacters)}});
    }
    return shown_lines;
}

Json column_profiles(const CsvFile& csv) {
    struct Filled {
        std::size_t cells = 0;
        std::string_view first;
    };
    std::vector<Filled> columns(std::min(csv.header.size(), kShownColumns));
    for (std::size_t row = 0; row < csv.row_count(); ++row) {
        for (std::size_t column = 0; column < std::min(csv.width(row), columns.size()); ++column) {
            const auto cell = csv.cell(row, column);
            if (!is_blank(cell) && columns[column].cells++ == 0) columns[column].first = cell;
        }
    }
    Json profiles = Json::array();
    for (std::size_t column = 0; column < columns.size(); ++column) {
        const auto& [cells, first] = columns[column];
        profiles.push_back({{"column", abridged(csv.header[column], kColumnCharacters)},
                            {"filled", cells},
                            {"example", cells == 0 ? Json() : Json(shown(csv, first))}});
    }
    if (columns.size() < csv.header.size()) profiles.push_back({{"more", csv.header.size() - columns.size()}});
    return profiles;
}

// The mark with which every figure of the file is read as it is meant; 0 where the import itself has to find out, or
// ask.
char proposed_decimal_mark(const CsvFile& csv) {
    const auto numbers = FileSigns(csv).numbers();
    const char mark = numbers.decimal_mark();
    return (mark == ',' ? numbers.open_point : numbers.open_comma) ? 0 : mark;
}

}  // namespace

Json csv_profile(std::string_view file, std::string_view name, const CsvFile& csv) {
    const auto mark = proposed_decimal_mark(csv);
    Json sample = Json::array();
    for (std::size_t i = 0; i < std::min(csv.row_count(), kSampleRows); ++i) {
        Json cells = Json::array();
        for (std::size_t column = 0; column < std::min(csv.width(i), kShownColumns); ++column)
            cells.push_back(shown(csv, csv.cell(i, column)));
        sample.push_back(std::move(cells));
    }
    Json profile = {
        {"file", file},
        {"name", name},
        {"rows", csv.row_count()},
        {"delimiter", std::string(1, csv.delimiter)},
        {"encoding", csv.encoding},
        {"columns", column_profiles(csv)},
        {"sample", std::move(sample)},
        {"next",
         fmt::format(
             "`import_run(file, table, key_columns, mode, columns={{file column: table column}}{})` — a dry run "
             "first",
             mark ? fmt::format(", decimal='{}'", mark) : "")},
    };
    profile.update(reading_remarks(csv));
    return profile;
}

Json reading_remarks(const CsvFile& csv) {
    Json remarks = Json::object();
    for (const auto& [encoding, line] : csv.readings) remarks["encoding_unsure"][encoding] = line;
    if (csv.header_line != 1) remarks["header_line"] = csv.header_line;
    if (!csv.above.empty()) remarks["lines_above"] = outer_lines(csv.above);
    if (!csv.below.empty()) remarks["lines_below"] = outer_lines(csv.below);
    return remarks;
}

void refuse_open_header(const CsvFile& csv, bool ask_date_order) {
    if (csv.header_readings.empty()) return;
    std::vector<std::string> readings;
    for (const auto& [header, first_row] : csv.header_readings) {
        readings.push_back(
            fmt::format("header_line={} {}, and the first row is '{}'", header.number,
                        header.number ? fmt::format("if its names are '{}'", abridged(header.text, kOuterCharacters))
                                      : "if it has no names",
                        abridged(first_row.text, kOuterCharacters)));
    }
    // With a wrong delimiter neither reading is right.
    auto question = fmt::format("with delimiter='{}' the file can be read in two ways. Give {}",
                                csv.delimiter == '\t' ? "tab" : std::string(1, csv.delimiter), join(readings, "; or "));
    // The names may stand among the dates, in a column that would hold nothing else.
    const std::vector<std::string> types(csv.header.size(), "date");
    const auto dates = ask_date_order ? FileSigns(csv, types).dates() : DateSigns();
    if (!dates.open.empty() && !dates.order() && !dates.contradict()) {
        question += fmt::format(
            ". Its dates leave their order open too: {} with date_order='{}', and {} with date_order='{}'. Ask the user "
            "about both; import_run takes date_order",
            date_as_read(dates.open, DateOrder::day_first), text_of(DateOrder::day_first),
            date_as_read(dates.open, DateOrder::month_first), text_of(DateOrder::month_first));
    }
    throw Error(question);
}

Json file_profile(const Caller& caller, std::string_view file, const CsvFormat& format) {
    refuse_under_policy(caller.sight());
    require_right(caller.person, "read");
    auto stored = load_stored_file(*store_reader(caller.store), caller.sight(), file);
    const auto csv = read_csv_file(std::move(stored.bytes), format);
    refuse_open_header(csv, /*ask_date_order=*/true);
    auto profile = csv_profile(file, stored.name, csv);
    profile.update(stored.remarks);
    return profile;
}

}  // namespace tavro
