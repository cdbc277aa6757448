#include "guard/row_count.h"

#include <fmt/format.h>

#include <functional>

#include "base/cancel.h"
#include "db/sql.h"
#include "guard/errors.h"
#include "guard/read.h"

namespace tavro {

namespace {

constexpr std::int64_t kSteps[] = {1'000, 10'000, 100'000};

using RunCount = std::function<std::optional<std::int64_t>(const std::string& sql)>;

// Counts up to one step after the other, as long as the next one can be expected to end in time.
RowCount count_in_steps(std::string_view source, std::chrono::microseconds time, const RunCount& run) {
    const auto end = deadline_after(time);
    RowCount count;
    for (const auto step : kSteps) {
        const auto start = std::chrono::steady_clock::now();
        const auto sql = fmt::format("SELECT count(*) FROM (SELECT 1 FROM {} LIMIT {})", sql::ident(source), step + 1);
        const auto rows = run(sql);
        if (!rows) break;
        if (*rows <= step) return {rows};
        count = {step, true};
        const auto now = std::chrono::steady_clock::now();
        if (now + 10 * (now - start) > end) break;
    }
    return count;
}

}  // namespace

Json RowCount::told() const {
    if (!rows) return nullptr;
    return has_more ? Json(fmt::format("more than {},000", *rows / 1'000)) : Json(*rows);
}

RowCount count_rows(const Caller& caller, std::string_view source, std::chrono::microseconds time) {
    const auto first_cell = [](db::Statement& row) { return row.step() ? row.json(0) : Json(0); };
    const auto longest = std::chrono::ceil<std::chrono::milliseconds>(kCountingTime);
    return count_in_steps(source, time, [&](const std::string& sql) -> std::optional<std::int64_t> {
        try {
            return sql_guard_read(caller,
                                  {.sql = sql, .parameters = Json::array(), .answer = first_cell, .time = longest})
                .get<std::int64_t>();
        } catch (const Unfinished&) {
            return std::nullopt;
        }
    });
}

RowCount count_rows(db::Connection& db, std::string_view table) {
    return count_in_steps(table, kCountingTime, [&](const std::string& sql) { return db.count(sql); });
}

}  // namespace tavro
