#include "defs/select.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"

namespace tavro {

std::string single_select(std::string_view text, std::string_view label) {
    text = trim(text);
    while (text.ends_with(';')) text.remove_suffix(1);
    text = trim(text);
    const auto start = ascii_lower(text.substr(0, 6));
    if (!start.starts_with("select") && !start.starts_with("with"))
        throw Error(fmt::format("{} must be a SELECT (or WITH) statement", label));
    if (text.find(';') != text.npos) throw Error(fmt::format("{}: one statement, no ';'", label));
    return std::string(text);
}

std::string select_from(std::string_view what, std::string_view select) {
    return fmt::format("SELECT {} FROM ({}\n)", what, select);
}

Json first_row_object(const Json& answer) {
    Json object = Json::object();
    const Json& rows = answer.at("rows");
    if (rows.empty()) return object;
    const Json& columns = answer.at("columns");
    for (std::size_t i = 0; i < columns.size(); ++i) object[columns[i].get<std::string>()] = rows[0].at(i);
    return object;
}

Json first_cell(const Json& answer) {
    const Json& rows = answer.at("rows");
    return rows.empty() || rows[0].empty() ? Json(nullptr) : rows[0][0];
}

}  // namespace tavro
