#include "store/dependencies.h"

#include <algorithm>
#include <deque>
#include <tuple>

#include "base/text.h"
#include "db/connection.h"
#include "db/limits.h"
#include "db/sql.h"

namespace tavro {

namespace {

constexpr std::string_view kStoredTablePrefix = "_tavro_mv_";

// Our own tables and SQLite's, in lower case.
bool is_catalogue(std::string_view name) {
    return (name.starts_with("_tavro_") && !is_stored_table(name)) || name.starts_with("sqlite_");
}

using Action = db::Connection::Action;

// Compiles the SQL and shows `see` everything that it would do.
void watch_compilation(db::Connection& db, const std::string& sql, const std::function<void(const Action&)>& see) {
    const auto watch = [&](const Action& action) {
        see(action);
        return SQLITE_OK;
    };
    db::authorized(db, watch, [&] { db::within_limits(db, db::kQueryTime, [&] { db.prepare(sql); }); });
}

std::set<std::string> compiled_sources(db::Connection& db, const std::string& sql) {
    std::set<std::string> names, sources;
    watch_compilation(db, sql, [&](const Action& action) {
        if (action.code == SQLITE_READ) names.insert(ascii_lower(action.first));
        // A view of which no column is taken, as by count(*), shows only as the one that reads its own tables.
        if (!action.accessor.empty()) names.insert(ascii_lower(action.accessor));
    });
    for (const auto& name : names) {
        const auto stored = db.find<std::string>(
            "SELECT name FROM sqlite_master WHERE type IN ('table','view') AND name=? COLLATE NOCASE", name);
        // SQLite's schema table does not list itself.
        if (stored || is_catalogue(name)) sources.insert(stored.value_or(name));
    }
    return sources;
}

std::set<std::string> mentioned_sources(db::Connection& db, const std::string& sql) {
    const auto words = sql::words(sql);
    std::set<std::string> sources;
    for (auto& row : db.query("SELECT name FROM _tavro_tables UNION SELECT table_name FROM _tavro_purged"))
        if (words.contains(ascii_lower(row.view(0)))) sources.insert(row.text(0));
    return sources;
}

}  // namespace

std::string stored_table_name(std::string_view view) { return std::string(kStoredTablePrefix).append(view); }

bool is_stored_table(std::string_view name) { return name.starts_with(kStoredTablePrefix); }

std::set<std::pair<std::string, std::string>> columns_read(db::Connection& db, const std::string& sql) {
    std::set<std::pair<std::string, std::string>> columns;
    watch_compilation(db, sql, [&](const Action& action) {
        if (action.code == SQLITE_READ) columns.emplace(action.first, action.second);
    });
    return columns;
}

std::set<std::string> sources_of(db::Connection& db, const std::string& sql,
                                 const std::function<bool(std::string_view)>& counts_mention) {
    try {
        return compiled_sources(db, sql);
    } catch (const db::LimitError&) {
        // The SQL is not broken and may still run, so a guess at its sources could leave out a hidden one.
        throw;
    } catch (const db::Error&) {
        auto sources = mentioned_sources(db, sql);
        if (counts_mention) std::erase_if(sources, std::not_fn(counts_mention));
        return sources;
    }
}

std::string definitions_read(db::Connection& db, const std::string& sql) {
    std::string definitions;
    for (const auto& source : sources_of(db, sql)) {
        definitions += db.find<std::string>(
                             "SELECT json_array(?1, (SELECT sql FROM sqlite_master WHERE name=?1), "
                             "(SELECT sql FROM _tavro_matviews WHERE name=?1))",
                             source)
                           .value_or("");
    }
    return definitions;
}

void record_dependencies(db::Connection& writer, const Definition& definition, const std::string& sql,
                         std::span<const std::string> optional_sources) {
    auto sources = sources_of(writer, sql);
    sources.insert(optional_sources.begin(), optional_sources.end());
    forget_dependencies(writer, definition);
    for (const auto& source : sources) {
        const bool own = is_stored_table(source) || is_catalogue(source);
        if (own || (definition.is_view() && source == definition.name)) continue;
        const bool optional = std::ranges::find(optional_sources, source) != optional_sources.end();
        writer.run("INSERT INTO _tavro_deps(object,kind,depends_on,optional) VALUES(?,?,?,?)", definition.name,
                   definition.kind, source, optional ? kOptionalSource : kNeededSource);
    }
}

void record_sources_of_metrics(db::Connection& writer) {
    std::vector<std::pair<std::string, std::string>> found;
    for (auto& row : writer.query("SELECT name, base FROM _tavro_questions WHERE name NOT IN "
                                  "(SELECT object FROM _tavro_deps WHERE kind='question')"))
        if (!sources_of(writer, row.text(1)).empty()) found.emplace_back(row.text(0), row.text(1));
    for (const auto& [name, base] : found) record_dependencies(writer, {"question", name}, base);
}

void forget_dependencies(db::Connection& writer, const Definition& definition) {
    const char* other_kind = definition.kind == "view" ? "matview" : "view";
    writer.run("DELETE FROM _tavro_deps WHERE object=? AND kind IN (?,?)", definition.name, definition.kind,
               definition.is_view() ? other_kind : definition.kind.c_str());
}

std::vector<std::string> optional_sources(db::Connection& db, std::string_view view) {
    return db.texts(
        "SELECT depends_on FROM _tavro_deps WHERE object=? AND kind='matview' AND optional=? ORDER BY depends_on", view,
        kOptionalSource);
}

std::set<std::string> with_recorded_sources(db::Connection& db, const std::set<std::string>& names) {
    constexpr const char* kSources = R"sql(
WITH RECURSIVE read(name) AS (SELECT lower(value) FROM json_each(?) UNION SELECT lower(depends_on)
    FROM read JOIN _tavro_deps ON lower(object)=name AND kind IN ('view','matview'))
SELECT name FROM read)sql";
    const auto found = db.texts(kSources, text_list_json(std::vector(names.begin(), names.end())));
    return {found.begin(), found.end()};
}

std::vector<Definition> dependents_of(db::Connection& db, const std::set<std::string>& tables) {
    std::vector<Definition> found;
    std::deque<std::string> sources(tables.begin(), tables.end());
    for (; !sources.empty(); sources.pop_front()) {
        // Names are compared as SQL compares them.
        for (auto& row : db.query("SELECT object, coalesce(kind,'') FROM _tavro_deps WHERE depends_on=? COLLATE NOCASE",
                                  sources.front())) {
            Definition definition{.kind = row.text(1), .name = row.text(0)};
            const bool given = definition.is_view() && tables.contains(definition.name);
            if (given || std::ranges::find(found, definition) != found.end()) continue;
            if (definition.is_view()) sources.push_back(definition.name);
            found.push_back(std::move(definition));
        }
    }
    std::ranges::sort(found, {},
                      [](const Definition& definition) { return std::tie(definition.name, definition.kind); });
    return found;
}

}  // namespace tavro
