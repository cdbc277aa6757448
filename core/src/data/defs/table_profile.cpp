#include "defs/table_profile.h"

#include <fmt/format.h>

#include "base/thread_time.h"
#include "catalog/visible.h"
#include "db/sql.h"
#include "defs/column_tallies.h"
#include "guard/read.h"
#include "guard/row_count.h"

namespace tavro {

namespace {

constexpr const char* kNoTime = "no time was left for it: ask with `sql_query`, for this column alone";

Json read_column(const Caller& caller, const std::string& table, const std::string& column,
                 std::chrono::milliseconds time) {
    const auto sql = fmt::format("SELECT {} FROM {}", sql::ident(column), sql::ident(table));
    return sql_guard_read(caller, {.sql = sql, .parameters = Json::array(), .answer = tally_column, .time = time});
}

}  // namespace

Json table_profile(const Caller& caller, const std::string& table, std::chrono::seconds time) {
    require_right(caller.person, "read");
    const auto begin = thread_time();
    const auto left = [&] { return std::chrono::ceil<std::chrono::milliseconds>(time - (thread_time() - begin)); };
    const auto fields = visible_columns(*store_reader(caller.store), caller.sight(), table);
    const auto rows = count_rows(caller, table, {.time = db::kQueryTime}).told();
    Json columns = Json::array(), unavailable = Json::array();
    for (const auto& field : fields) {
        try {
            if (left() <= left().zero()) throw Error(kNoTime);
            Json column = {{"column", field.name}, {"type", field.type}};
            column.update(read_column(caller, table, field.name, left()));
            columns.push_back(std::move(column));
        } catch (const Error& error) {
            if (caller.cancel.stop_requested()) throw;
            const auto* why = left() > left().zero() ? error.what() : kNoTime;
            unavailable.push_back({{"column", field.name}, {"why", why}});
        }
    }
    return {{"table", table}, {"rows", rows}, {"columns", std::move(columns)}, {"unavailable", std::move(unavailable)}};
}

}  // namespace tavro
