#include "runs/deletions.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>

#include "base/text.h"
#include "base/time.h"
#include "db/sql.h"

namespace tavro {

namespace {

using namespace std::chrono;

constexpr std::string_view kYesWords[] = {"1", "yes", "y", "true", "t"};

// Databases and programming languages store zeros, the first day of the year 1 or of 1970, or one that is far ahead,
// where there is no time.
bool may_be_past_time(std::string_view text) {
    static const RE2 form(R"(\s*(\d{4}-\d\d-\d\d).*)");
    std::string day;
    if (!RE2::FullMatch(text, form, &day)) return text.find_first_of("123456789") != text.npos;
    const auto tomorrow = floor<days>(Clock::now()) + days(1);
    return day > "1970-01-01" && day <= date_text(tomorrow);
}

}  // namespace

Json deletion_time(const Json& mark, const std::string& now) {
    if (mark.is_null()) return nullptr;
    if (mark.is_boolean()) return mark.get<bool>() ? Json(now) : Json();
    if (mark.is_number()) return mark == 0 ? Json() : Json(now);
    if (!mark.is_string()) return json_text(mark);
    if (std::ranges::count(kYesWords, trim(lower(mark.text()))) > 0) return now;
    return may_be_past_time(mark.text()) ? mark : Json();
}

std::string missing_rows(const StreamRun& run) {
    return "_connection=? AND _deleted_at IS NULL AND _sync_state='synced' AND _import_id IS NOT ? AND " +
           no_version_noted(run) + " AND " + is_of_earlier_source(run) + " IS NOT true";
}

std::int64_t count_missing_rows(Store& store, const StreamRun& run) {
    const auto sql =
        fmt::format("SELECT count(*) FROM {} WHERE {}", sql::ident(run.shape.target_table), missing_rows(run));
    return store_reader(store)->count(sql, run.connection, run.id);
}

bool would_lose_nearly_all(std::int64_t missing, std::int64_t brought) {
    constexpr std::int64_t kManyRows = 20;
    return missing + brought >= kManyRows && missing > brought * 9;
}

}  // namespace tavro
