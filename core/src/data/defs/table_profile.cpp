#include "defs/table_profile.h"

#include <fmt/format.h>

#include "catalog/visible.h"
#include "db/sql.h"
#include "defs/select.h"
#include "guard/read.h"

namespace tavro {

namespace {

// The most frequent values of a column. Null when their query fails, so that the column's other figures are still
// shown.
Json frequent_values(const Caller& caller, const std::string& column, const std::string& table) {
    constexpr int kFrequent = 5;
    try {
        const auto answer = sql_guard_read(
            caller,
            fmt::format(
                "SELECT {0}, count(*) AS n FROM {1} WHERE {0} IS NOT NULL GROUP BY {0} ORDER BY n DESC LIMIT {2}",
                column, table, kFrequent),
            Json::array(), kFrequent);
        return answer.at("rows");
    } catch (const Error&) {
        return nullptr;
    }
}

Json column_profile(const Caller& caller, const VisibleField& field, const std::string& table) {
    const auto column = sql::ident(field.name);
    const Json answer = sql_guard_read(
        caller,
        fmt::format("SELECT count(*) - count({0}), count(DISTINCT {0}), min({0}), max({0}) FROM {1}", column, table),
        Json::array(), 1);
    const Json& figures = answer.at("rows").at(0);
    return {{"column", field.name},
            {"type", field.type},
            {"nulls", figures.at(0)},
            {"distinct", figures.at(1)},
            {"min", figures.at(2)},
            {"max", figures.at(3)},
            {"frequent", frequent_values(caller, column, table)}};
}

std::vector<VisibleField> fields_of(const Caller& caller, const std::string& table) {
    auto db = store_reader(caller.store);
    return visible_columns(*db, caller.sight(), table);
}

}  // namespace

Json table_profile(const Caller& caller, const std::string& table) {
    require_right(caller.person, "read");
    const auto fields = fields_of(caller, table);
    const auto quoted = sql::ident(table);
    Json rows = first_cell(sql_guard_read(caller, "SELECT count(*) FROM " + quoted, Json::array(), 1));

    Json columns = Json::array(), unavailable = Json::array();
    for (const auto& field : fields) {
        try {
            columns.push_back(column_profile(caller, field, quoted));
        } catch (const Error& error) {
            unavailable.push_back({{"column", field.name}, {"why", error.what()}});
        }
    }
    return {{"table", table},
            {"rows", std::move(rows)},
            {"columns", std::move(columns)},
            {"unavailable", std::move(unavailable)}};
}

}  // namespace tavro
