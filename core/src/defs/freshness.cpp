/*
 * Tells how recent the data behind an SQL text is. The words of the SQL are matched against the
 * declared tables and views, views are opened one level to find their tables, and each source is
 * given the time of its last change. The newest of these times becomes `data_as_of`, and the age
 * is counted from it.
 */
#include "defs/freshness.h"

#include <cmath>
#include <set>

#include "base/text.h"
#include "base/time.h"
#include "db/sql.h"

namespace tavro {

namespace {

std::set<std::string> named_objects(db::Connection& db, std::string_view sql, std::string_view kind) {
    const auto words = sql::words(sql);
    std::set<std::string> names;
    for (auto& row : db.query("SELECT name FROM _tavro_tables WHERE kind=?", kind))
        if (words.contains(ascii_lower(row.view(0)))) names.insert(row.text(0));
    return names;
}

// One level deep: a view inside a view adds nothing.
std::set<std::string> sources_of(db::Connection& db, std::string_view sql) {
    auto sources = named_objects(db, sql, "table");
    for (const auto& view : named_objects(db, sql, "view")) {
        const auto inner = db.find<std::string>("SELECT sql FROM sqlite_master WHERE type='view' AND name=?", view);
        sources.merge(named_objects(db, inner.value_or(""), "table"));
        // The view counts as a source of its own, so that the refresh time of a stored one is
        // found.
        sources.insert(view);
    }
    return sources;
}

// The index knows the newest id. The greatest `at` would take a look at every change of the table.
std::optional<std::string> last_change(db::Connection& db, const std::string& source) {
    // The first time that exists wins: the last refresh, then the newest change in the history,
    // then the creation.
    return db.find<std::string>(R"sql(
SELECT coalesce((SELECT refreshed_at FROM _tavro_matviews WHERE name=?1),
    (SELECT at FROM _tavro_history WHERE id=(SELECT max(id) FROM _tavro_history WHERE table_name=?1)),
    (SELECT created_at FROM _tavro_tables WHERE name=?1)))sql",
                                source);
}

// With one decimal; null when the time does not read.
Json hours_since(std::string_view time) {
    const auto read = parse_date_time(time, "%Y-%m-%d %H:%M:%S");
    if (!read) return nullptr;
    const auto then = std::chrono::sys_days(read->date) + std::chrono::hours(read->hour) +
                      std::chrono::minutes(read->minute) + std::chrono::seconds(read->second);
    const auto minutes = std::chrono::duration_cast<std::chrono::minutes>(Clock::now() - then).count();
    // Tenths of an hour are six minutes long: 100 minutes / 6 is 16.67, rounded to 17, which gives
    // 1.7 hours.
    return std::round(static_cast<double>(minutes) / 6) / 10;
}

}  // namespace

Json freshness(db::Connection& db, std::string_view sql) {
    Json sources = Json::object();
    std::string latest;
    for (const auto& source : sources_of(db, sql)) {
        const auto time = last_change(db, source);
        if (!time) continue;
        sources[source] = *time;
        // Times written year first and with fixed widths sort as text in the order of time, so no
        // parsing is needed here.
        latest = std::max(latest, *time);
    }
    return {{"data_as_of", latest.empty() ? Json() : Json(latest)},
            {"age_hours", latest.empty() ? Json() : hours_since(latest)},
            {"sources", std::move(sources)}};
}

}  // namespace tavro
