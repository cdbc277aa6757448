#include "defs/select.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "db/sql.h"

namespace tavro {

std::string single_select(std::string_view text, std::string_view label) {
    const auto code = sql::code_of(text);
    // The end of the statement, before its own ";" and whatever comment follows.
    const auto last = code.find_last_not_of("; \t\r\n\f");
    const auto end = last == code.npos ? code.npos : code.find(';', last);
    const auto statement = std::string_view(code).substr(0, end);
    const auto start = ascii_lower(trim(statement).substr(0, 6));
    if (!start.starts_with("select") && !start.starts_with("with"))
        throw Error(fmt::format("{} must be a SELECT (or WITH) statement", label));
    if (statement.find(';') != statement.npos) throw Error(fmt::format("{}: one statement, no ';'", label));
    return std::string(trim(text.substr(0, end)));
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
