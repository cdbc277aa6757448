#include "runs/deletions.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "db/sql.h"

namespace tavro {

namespace {

constexpr std::string_view kNoWords[] = {"", "0", "no", "n", "false", "f", "off", "null", "none"};
constexpr std::string_view kYesWords[] = {"1", "yes", "y", "true", "t", "on"};
// Databases and programming languages store these days where there is no time, or none yet.
constexpr std::string_view kNoDays[] = {"0000-00-00", "0001-01-01", "1970-01-01", "9999-12-31"};

}  // namespace

Json deletion_time(const Json& mark, const std::string& now) {
    if (mark.is_null()) return nullptr;
    if (mark.is_boolean()) return mark.get<bool>() ? Json(now) : Json();
    if (mark.is_number()) return mark == 0 ? Json() : Json(now);
    if (!mark.is_string()) return json_text(mark);
    const auto text = lower(mark.text());
    const auto word = trim(text);
    if (std::ranges::count(kNoWords, word) > 0 || std::ranges::count(kNoDays, word.substr(0, 10)) > 0) return nullptr;
    return std::ranges::count(kYesWords, word) > 0 ? Json(now) : mark;
}

bool is_full_read(bool began_anew, const sandbox::Outcome& script) {
    return began_anew && !script.state && !script.more_records;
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
