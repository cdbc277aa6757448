#include "imports/settings.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "base/error.h"

namespace tavro {

namespace {

constexpr std::array<std::string_view, 3> kModes = {"append", "upsert", "replace_period"};

}  // namespace

std::optional<std::size_t> line_count(const JsonView& arguments, const char* name) {
    const auto count = arguments.maybe_integer(name);
    if (count && *count < 0) throw Error(fmt::format("{}: 0 or more", name));
    return count;
}

Json merge_import_settings(const Json& arguments, Json settings) {
    for (const char* name : {"table", "key_columns", "mode", "columns", "decimal", "date_order", "delimiter",
                             "source_column", "period_column", "encoding", "header_line", "no_value"}) {
        const auto& value = member(arguments, name);
        if (!value.is_null()) settings[name] = value;
    }
    return settings;
}

ImportSettings import_settings(const Json& merged) {
    const JsonView settings = merged;
    ImportSettings read{.table = settings.text("table"),
                        .mode = settings.maybe_text("mode").value_or("upsert"),
                        .key_columns = settings.texts("key_columns"),
                        .columns = settings.object("columns"),
                        .decimal = settings.maybe_text("decimal").value_or("auto"),
                        .delimiter = settings.text("delimiter"),
                        .date_order = date_order_named(settings.text("date_order")),
                        .source_column = settings.maybe_text("source_column"),
                        .period_column = settings.maybe_text("period_column"),
                        .encoding = settings.text("encoding"),
                        .header_line = line_count(settings, "header_line"),
                        .no_value = settings.texts("no_value")};
    if (read.table.empty()) throw Error("`table` (or a `recipe`) is required");
    if (std::ranges::find(kModes, read.mode) == kModes.end()) throw Error("mode: append | upsert | replace_period");
    if (read.decimal.empty()) read.decimal = "auto";
    if (read.decimal != "," && read.decimal != "." && read.decimal != "auto") throw Error("decimal: ',' | '.' | auto");
    return read;
}

}  // namespace tavro
