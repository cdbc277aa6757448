#include "runs/deletions.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <span>

#include "base/text.h"
#include "base/time.h"
#include "db/sql.h"

namespace tavro {

namespace {

using namespace std::chrono;

constexpr std::string_view kYesWords[] = {"1", "yes", "true"}, kNoWords[] = {"", "0", "no", "null", "false"};

// Its first letter stands for a word too.
bool is_one_of(std::string_view text, std::span<const std::string_view> words) {
    return std::ranges::any_of(
        words, [&](std::string_view word) { return text == word || (text.size() == 1 && word.starts_with(text)); });
}

// Databases and programming languages store zeros, the first day of the year 1 or of 1970, or one that is far ahead,
// where there is no time.
bool is_past_day(std::string_view day) {
    return day > "1970-01-01" && day <= date_text(floor<days>(Clock::now()) + days(1));
}

}  // namespace

Json deletion_time(const Json& mark, const std::string& now) {
    if (mark.is_null()) return nullptr;
    if (mark.is_boolean()) return mark.get<bool>() ? Json(now) : Json();
    if (mark.is_number()) return mark == 0 ? Json() : Json(now);
    if (!mark.is_string()) return json_text(mark);
    static const RE2 form(R"((\d{4}-\d\d-\d\d).*)");
    const auto lower_case = lower(mark.text());
    const auto text = trim(lower_case);
    if (is_one_of(text, kYesWords)) return now;
    std::string day;
    const bool is_none = is_one_of(text, kNoWords) || (RE2::FullMatch(text, form, &day) && !is_past_day(day));
    return is_none ? Json() : mark;
}

std::string missing_rows(const StreamRun& run) {
    return "_connection=? AND _deleted_at IS NULL AND _sync_state='synced' AND _import_id IS NOT ? AND " +
           no_version_noted(run) + " AND " + is_of_earlier_source(run) + " IS NOT true";
}

std::int64_t count_missing_rows(db::Connection& db, const StreamRun& run) {
    const auto sql =
        fmt::format("SELECT count(*) FROM {} WHERE {}", sql::ident(run.shape.target_table), missing_rows(run));
    return db.count(sql, run.connection, run.id);
}

bool would_lose_nearly_all(std::int64_t missing, std::int64_t brought) {
    constexpr std::int64_t kManyRows = 20;
    return missing + brought >= kManyRows && missing > brought * 9;
}

}  // namespace tavro
