#include "runs/connector_code.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "imports/csv.h"
#include "imports/file_signs.h"

namespace tavro {

namespace {

constexpr std::size_t kShownCharacters = 300, kShownItems = 20;

constexpr std::size_t kRecordsSize = 1 << 20;

// Written as text line by line, and handed over in parts: as one JSON value a large export would take many times its
// size.
void give_records(const CsvFile& csv, const FileWatch& watch, const std::function<void(const std::string&)>& give) {
    std::vector<std::string> names;
    for (const auto& name : csv.header) names.push_back(json_text(name) + ':');
    std::string records;
    for (std::size_t line = 0; line < csv.row_count(); ++line) {
        if (csv.unclear(line))
            throw Error(fmt::format("ctx.csv.parse: line {}: {}", csv.line_number(line), csv.fault(line)));
        records += records.empty() ? "[{" : ",{";
        for (std::size_t column = 0; column < names.size(); ++column) {
            if (column > 0) records += ',';
            records += names[column];
            records += json_text(trim(csv.cell(line, column)));
        }
        records += '}';
        watch(csv.size() + records.capacity());
        if (records.size() < kRecordsSize && line + 1 < csv.row_count()) continue;
        give(records + ']');
        records.clear();
    }
}

}  // namespace

sandbox::Outcome run_connector_code(std::string_view code, sandbox::SandboxOptions options,
                                    std::optional<CellFormat>& file_cells) {
    // A file that comes in pages may show how it is written on one of them alone.
    NumberSigns numbers;
    DateSigns dates;
    bool one_currency = true;
    options.csv = [&](sandbox::CsvRequest request, const auto& at_work, const auto& give) {
        const auto order = date_order_named(request.date_order);
        const auto csv = read_csv_file(std::move(request.text), {.delimiter = request.delimiter}, at_work);
        const FileSigns signs(csv, {}, at_work);
        numbers.add(signs.numbers());
        dates.add(signs.dates());
        one_currency &= !signs.mix_currencies();
        file_cells = CellFormat{.column_type = {},
                                .numbers = NumberFormat({}, request.decimal, numbers),
                                .dates = {.order = order ? order : dates.order(), .languages = dates.languages},
                                .one_currency = one_currency};
        give_records(csv, at_work, give);
    };
    return sandbox::run_script(code, options);
}

sandbox::Outcome run_connector_code(std::string_view code, sandbox::SandboxOptions options) {
    std::optional<CellFormat> unused;
    return run_connector_code(code, std::move(options), unused);
}

Json json_shorten(Json value) {
    if (value.is_string()) return first_chars(value.text(), kShownCharacters);
    if (value.is_array() && value.size() > kShownItems) value.elements().resize(kShownItems);
    if (value.is_structured())
        for (auto& item : value) item = json_shorten(std::move(item));
    return value;
}

}  // namespace tavro
