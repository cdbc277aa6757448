#include "runs/connector_code.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "imports/csv.h"
#include "imports/file_signs.h"

namespace tavro {

namespace {

constexpr std::size_t kShownCharacters = 300, kShownItems = 20;

// Written as text line by line: as one JSON value a large export would take many times its size.
std::string csv_records(const CsvFile& csv, const std::stop_token& cancel) {
    std::vector<std::string> names;
    for (const auto& name : csv.header) names.push_back(json_text(name) + ':');
    std::string records = "[";
    for (std::size_t line = 0; line < csv.row_count(); ++line) {
        if (cancel.stop_requested()) throw Error("cancelled");
        if (csv.unclear(line))
            throw Error(fmt::format("ctx.csv.parse: line {}: {}", csv.line_number(line), csv.fault(line)));
        records += line == 0 ? "{" : ",{";
        for (std::size_t column = 0; column < names.size(); ++column) {
            if (column > 0) records += ',';
            records += names[column];
            records += json_text(trim(csv.cell(line, column)));
        }
        records += '}';
        // Each line repeats the header, so a small text with a long header could fill the server's memory.
        if (records.size() > sandbox::kUsualMemoryLimit) throw Error("ctx.csv.parse: the records would be too large");
    }
    return records + ']';
}

}  // namespace

sandbox::Outcome run_connector_code(std::string_view code, sandbox::SandboxOptions options,
                                    std::optional<CellFormat>& file_cells) {
    // A file that comes in pages may show how it is written on one of them alone.
    NumberSigns numbers;
    DateSigns dates;
    bool one_currency = true;
    options.csv = [&](const auto& text, const auto& delimiter, const auto& decimal, const auto& date_order) {
        const auto order = date_order_named(date_order);
        const auto csv = read_csv_file(text, {.delimiter = delimiter});
        const FileSigns signs(csv);
        numbers.add(signs.numbers());
        dates.add(signs.dates());
        one_currency &= !signs.mix_currencies();
        file_cells = CellFormat{.column_type = {},
                                .numbers = NumberFormat({}, decimal, numbers),
                                .dates = {.order = order ? order : dates.order(), .languages = dates.languages},
                                .one_currency = one_currency};
        return csv_records(csv, options.cancel);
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
