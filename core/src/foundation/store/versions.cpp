#include "store/versions.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "db/sql.h"
#include "store/dependencies.h"

namespace tavro {

std::string present_version(std::string_view name) {
    return fmt::format(R"sql((SELECT iif(t.kind='table',
    coalesce((SELECT max(id) FROM _tavro_history WHERE table_name=t.name AND id>coalesce(t.change_before,0)), 0),
    t.created_at) FROM _tavro_tables t WHERE t.name={}))sql",
                       name);
}

std::optional<std::string> versions_read(db::Connection& db, const std::string& sql) {
    // Where a table is read in two ways, the older version counts.
    static const auto kVersions = fmt::format(R"sql(
WITH sources AS (SELECT value AS name FROM json_each(?)),
views AS (SELECT versions FROM _tavro_matviews WHERE '{}' || name IN (SELECT name FROM sources)),
read AS (SELECT name, {} AS version FROM sources UNION ALL SELECT key, value FROM views, json_each(versions))
SELECT json_group_object(name, version) FROM (SELECT name, min(version) AS version FROM read GROUP BY name)
HAVING NOT EXISTS (SELECT 1 FROM views WHERE versions IS NULL))sql",
                                              stored_table_name(""), present_version("sources.name"));
    const auto sources = sources_of(db, sql);
    return db.find<std::string>(kVersions, text_list_json(std::vector(sources.begin(), sources.end())));
}

std::string was_computed_from(const std::vector<std::string>& tables) {
    if (tables.empty()) return "false";
    return fmt::format(
        "(versions IS NULL OR EXISTS (SELECT 1 FROM json_each(iif(json_valid(versions), versions, '{{}}')) "
        "WHERE key IN (SELECT value FROM json_each({}))))",
        sql::literal(text_list_json(tables)));
}

std::optional<std::string> behind_their_tables(db::Connection& db, std::span<const std::string> tables) {
    // This is asked after every query, and most of them read no persisted view.
    if (std::ranges::none_of(tables, is_stored_table)) return std::nullopt;
    // With those that they read in turn, which must be refreshed first and know fewer tables.
    static const auto kBehind = fmt::format(R"sql(
WITH RECURSIVE read(name) AS (SELECT name FROM _tavro_matviews WHERE '{}' || name IN (SELECT value FROM json_each(?))
    UNION SELECT depends_on FROM read JOIN _tavro_deps ON object=name AND kind IN ('view','matview'))
SELECT name FROM _tavro_matviews m WHERE name IN (SELECT name FROM read)
    AND (versions IS NULL OR EXISTS (SELECT 1 FROM json_each(m.versions) WHERE value IS NOT {}))
ORDER BY length(versions), name)sql",
                                            stored_table_name(""), present_version("key"));
    const auto behind = db.texts(kBehind, text_list_json(tables));
    if (behind.empty()) return std::nullopt;
    return fmt::format(
        "these persisted views were computed before their tables changed: {}. `view_refresh` computes "
        "one anew",
        join(behind, ", "));
}

}  // namespace tavro
