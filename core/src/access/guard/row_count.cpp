#include "guard/row_count.h"

#include <fmt/format.h>

#include "base/cancel.h"
#include "db/sql.h"
#include "guard/errors.h"
#include "guard/read.h"

namespace tavro {

namespace {

constexpr std::int64_t kMostRows = 100'000;
constexpr std::chrono::milliseconds kTime{25};

// How far a count came in its time differs from call to call, so only the first digit is told.
std::int64_t round_down(std::int64_t number) {
    std::int64_t place = 1;
    while (number / place >= 10) place *= 10;
    return number / place * place;
}

std::string grouped(std::int64_t number) {
    auto digits = std::to_string(number);
    for (auto end = std::ssize(digits) - 3; end > 0; end -= 3) digits.insert(static_cast<std::size_t>(end), ",");
    return digits;
}

std::string all_rows(std::string_view source) { return "SELECT 1 FROM " + sql::ident(source); }

class Count {
  public:
    void add(db::Statement& rows) {
        const auto end = deadline_after(kTime);
        while (seen_ <= kMostRows && std::chrono::steady_clock::now() < end) {
            if ((is_whole_ = !rows.step())) return;
            ++seen_;
        }
    }

    RowCount result() const {
        if (is_whole_) return {seen_};
        if (seen_ == 0) return {};
        return {round_down(seen_ - 1), true};
    }

  private:
    std::int64_t seen_ = 0;
    bool is_whole_ = false;
};

}  // namespace

Json RowCount::text() const {
    if (!rows) return nullptr;
    return has_more ? Json("more than " + grouped(*rows)) : Json(*rows);
}

RowCount count_rows(const Caller& caller, std::string_view source) {
    Count count;
    const auto all = all_rows(source);
    const auto answer = [&](db::Statement& rows) {
        count.add(rows);
        return Json();
    };
    try {
        sql_guard_read(caller, {.sql = all, .parameters = Json::array(), .answer = answer, .time = kTime});
    } catch (const Unfinished&) {
        // A view or a policy may pass over many rows between two that the caller sees.
    }
    return count.result();
}

RowCount count_rows(db::Connection& db, std::string_view table) {
    Count count;
    auto rows = db.prepare(all_rows(table));
    count.add(rows);
    return count.result();
}

}  // namespace tavro
