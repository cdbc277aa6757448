#include "defs/table_profile.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/cancel.h"
#include "catalog/visible.h"
#include "db/sql.h"
#include "defs/select.h"
#include "guard/errors.h"
#include "guard/read.h"
#include "guard/row_count.h"

namespace tavro {

namespace {

// What the groups of a column tell, which come in the order of their values, with their counts.
Json figures_of(db::Statement& group) {
    constexpr std::size_t kFrequent = 5;
    std::int64_t nulls = 0, distinct = 0;
    Json least, greatest;
    std::vector<std::pair<std::int64_t, Json>> frequent;
    while (group.step()) {
        const auto count = group.integer(1);
        if (group.is_null(0)) {
            nulls = count;
            continue;
        }
        greatest = shown_cell(group, 0);
        if (distinct++ == 0) least = greatest;
        if (frequent.size() == kFrequent && frequent.back().first >= count) continue;
        if (frequent.size() == kFrequent) frequent.pop_back();
        const auto place =
            std::ranges::upper_bound(frequent, count, std::greater(), [](auto& pair) { return pair.first; });
        frequent.insert(place, {count, greatest});
    }
    Json listed = Json::array();
    for (auto& [count, value] : frequent) listed.push_back(Json::array({std::move(value), count}));
    return {{"nulls", nulls},
            {"distinct", distinct},
            {"min", std::move(least)},
            {"max", std::move(greatest)},
            {"frequent", std::move(listed)}};
}

Json column_profile(const Caller& caller, const VisibleField& field, const std::string& table, Deadline deadline) {
    const auto groups =
        fmt::format("SELECT {}, count(*) FROM {} GROUP BY 1 ORDER BY 1", sql::ident(field.name), sql::ident(table));
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now());
    Json profile = {{"column", field.name}, {"type", field.type}};
    profile.update(
        sql_guard_read(caller, {.sql = groups, .parameters = Json::array(), .answer = figures_of, .time = left}));
    return profile;
}

// Of a table that is too large, the columns may still be told.
Json row_count(const Caller& caller, const std::string& table) try {
    return first_cell(sql_guard_read(caller, "SELECT count(*) FROM " + sql::ident(table), Json::array(), 1));
} catch (const Unfinished&) {
    return count_rows(caller, table).told();
}

std::vector<VisibleField> fields_of(const Caller& caller, const std::string& table) {
    auto db = store_reader(caller.store);
    return visible_columns(*db, caller.sight(), table);
}

}  // namespace

Json table_profile(const Caller& caller, const std::string& table, std::chrono::seconds time) {
    require_right(caller.person, "read");
    const auto deadline = deadline_after(time);
    const auto fields = fields_of(caller, table);
    Json rows = row_count(caller, table);

    Json columns = Json::array(), unavailable = Json::array();
    for (const auto& field : fields) {
        try {
            columns.push_back(column_profile(caller, field, table, deadline));
        } catch (const Error& error) {
            const bool late = std::chrono::steady_clock::now() >= deadline;
            const auto why =
                late ? "no time was left for it: ask with `sql_query`, for this column alone" : error.what();
            unavailable.push_back({{"column", field.name}, {"why", why}});
        }
    }
    return {{"table", table},
            {"rows", std::move(rows)},
            {"columns", std::move(columns)},
            {"unavailable", std::move(unavailable)}};
}

}  // namespace tavro
