#include "guard/row_count.h"

#include <fmt/format.h>

#include <algorithm>

#include "db/limits.h"
#include "db/sql.h"
#include "guard/errors.h"
#include "guard/read.h"

namespace tavro {

namespace {

constexpr std::int64_t kMostCounted = 100'000;

std::string rows_of(std::string_view source) {
    return fmt::format("SELECT 1 FROM {} LIMIT {}", sql::ident(source), kMostCounted + 1);
}

// So few numbers stand for a count that was not finished that the next one, which ends a little earlier or later, gives
// the same.
RowCount more_than(std::int64_t counted) {
    for (const auto least : {kMostCounted, std::int64_t{10'000}, std::int64_t{1'000}})
        if (counted > least) return {least, true};
    return {};
}

RowCount finished(std::int64_t counted) { return counted > kMostCounted ? more_than(counted) : RowCount{counted}; }

}  // namespace

std::chrono::milliseconds ListCountingTime::of_next() const {
    constexpr std::chrono::milliseconds kShortest{5};
    const auto left = std::chrono::floor<std::chrono::milliseconds>(end_ - std::chrono::steady_clock::now());
    return std::clamp(left, kShortest, kCountingTime);
}

Json RowCount::told() const {
    if (!rows) return nullptr;
    return has_more ? Json(fmt::format("more than {},000", *rows / 1'000)) : Json(*rows);
}

RowCount count_rows(const Caller& caller, std::string_view source, std::chrono::milliseconds time) {
    std::int64_t counted = 0;
    const auto count = [&](db::Statement& rows) {
        for (counted = 0; rows.step();) ++counted;
        return Json();
    };
    try {
        sql_guard_read(caller, {.sql = rows_of(source), .parameters = Json::array(), .answer = count, .time = time});
        return finished(counted);
    } catch (const Unfinished&) {
        return more_than(counted);
    }
}

RowCount count_rows(db::Connection& db, std::string_view table, std::chrono::milliseconds time) {
    std::int64_t counted = 0;
    try {
        db::within_limits(db, time, [&] {
            for (auto rows = db.prepare(rows_of(table)); rows.step();) ++counted;
        });
        return finished(counted);
    } catch (const db::LimitError&) {
        return more_than(counted);
    }
}

}  // namespace tavro
