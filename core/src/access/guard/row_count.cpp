#include "guard/row_count.h"

#include <fmt/format.h>

#include <algorithm>

#include "db/sql.h"
#include "guard/errors.h"
#include "guard/read.h"

namespace tavro {

namespace {

// Few numbers stand for counts that were not finished, so that the next one, which ends a little earlier or later,
// gives the same.
RowCount more_than(std::int64_t counted) {
    constexpr std::int64_t kLeast = 1'000;
    if (counted <= kLeast) return {};
    auto least = kLeast;
    while (counted > least * 10) least *= 10;
    return {least, true};
}

std::string with_commas(std::int64_t number) {
    auto text = std::to_string(number);
    for (auto place = text.size(); place > 3;) text.insert(place -= 3, ",");
    return text;
}

}  // namespace

std::chrono::milliseconds ListCountingTime::of_next() const {
    constexpr std::chrono::milliseconds kShortest{5};
    const auto left = std::chrono::floor<std::chrono::milliseconds>(end_ - std::chrono::steady_clock::now());
    return std::clamp(left, kShortest, kCountingTime);
}

Json RowCount::told() const {
    if (!rows) return nullptr;
    return has_more ? Json("more than " + with_commas(*rows)) : Json(*rows);
}

RowCount count_rows(const Caller& caller, std::string_view source, const CountLimits& limits) {
    std::int64_t counted = 0;
    const auto count = [&](db::Statement& rows) {
        for (counted = 0; rows.step();) ++counted;
        return Json();
    };
    const auto rows = fmt::format("SELECT 1 FROM {} LIMIT {}", sql::ident(source), limits.most + 1);
    try {
        sql_guard_read(caller, {.sql = rows, .parameters = Json::array(), .answer = count, .time = limits.time});
        return {std::min(counted, limits.most), counted > limits.most};
    } catch (const Unfinished&) {
        return more_than(counted);
    }
}

}  // namespace tavro
