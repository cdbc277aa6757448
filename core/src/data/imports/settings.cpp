#include "imports/settings.h"

#include <algorithm>
#include <array>

#include "base/error.h"

namespace tavro {

namespace {

constexpr std::array<std::string_view, 3> kModes = {"append", "upsert", "replace_period"};

std::optional<std::string> text(const Json& settings, std::string_view name) {
    const auto& value = member(settings, name);
    return value.is_string() ? std::optional(value.get<std::string>()) : std::nullopt;
}

std::vector<std::string> texts(const Json& list) {
    std::vector<std::string> texts;
    if (!list.is_array()) return texts;
    for (const auto& item : list)
        if (item.is_string()) texts.push_back(item);
    return texts;
}

}  // namespace

Json merge_import_settings(const Json& arguments, Json settings) {
    for (const char* name :
         {"table", "key_columns", "mode", "columns", "decimal", "delimiter", "source_column", "period_column"}) {
        const auto& value = member(arguments, name);
        if (!value.is_null()) settings[name] = value;
    }
    return settings;
}

ImportSettings import_settings(const Json& settings) {
    const auto& columns = member(settings, "columns");
    ImportSettings read{.table = text(settings, "table").value_or(""),
                        .mode = text(settings, "mode").value_or("upsert"),
                        .key_columns = texts(member(settings, "key_columns")),
                        .columns = columns.is_object() ? columns : Json::object(),
                        .decimal = text(settings, "decimal").value_or("auto"),
                        .delimiter = text(settings, "delimiter").value_or(""),
                        .source_column = text(settings, "source_column"),
                        .period_column = text(settings, "period_column")};
    if (read.table.empty()) throw Error("`table` (or a `recipe`) is required");
    if (std::ranges::find(kModes, read.mode) == kModes.end()) throw Error("mode: append | upsert | replace_period");
    return read;
}

}  // namespace tavro
