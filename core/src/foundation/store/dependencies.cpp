#include "store/dependencies.h"

#include <algorithm>
#include <deque>
#include <tuple>

#include "base/text.h"
#include "db/sql.h"

namespace tavro {

namespace {

constexpr std::string_view kStoredTablePrefix = "_tavro_mv_";

// In `optional`: whether a definition can do without its source. The third says where the rows of a persisted view came
// from that reads another one: it needs nothing of those tables, and still holds their values when the view between
// them is gone.
constexpr int kNeeded = 0, kOptional = 1, kCopied = 2;

// The names that the SQL reads as SQLite resolves them, those of common table expressions among them.
std::set<std::string> names_read(db::Connection& db, const std::string& sql) {
    std::set<std::string> names;
    struct Watch {
        db::Connection& db;
        ~Watch() { db.clear_authorizer(); }
    } watch{db};
    db.set_authorizer([&](const db::Connection::Action& action) {
        if (action.code == SQLITE_READ) names.emplace(action.first);
        return SQLITE_OK;
    });
    db.prepare(sql);
    return names;
}

std::set<std::string> compiled_sources(db::Connection& db, const std::string& sql) {
    std::set<std::string> sources;
    for (const auto& name : names_read(db, sql)) {
        const auto stored = db.find<std::string>(
            "SELECT name FROM sqlite_master WHERE type IN ('table','view') AND name=? COLLATE NOCASE", name);
        if (stored) sources.insert(*stored);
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

std::set<std::string> sources_of(db::Connection& db, const std::string& sql) {
    try {
        return compiled_sources(db, sql);
    } catch (const db::Error&) {
        return mentioned_sources(db, sql);
    }
}

void record_dependencies(db::Connection& writer, const Definition& definition, const std::string& sql,
                         std::span<const std::string> optional_sources) {
    auto sources = sources_of(writer, sql);
    sources.insert(optional_sources.begin(), optional_sources.end());
    forget_dependencies(writer, definition);
    for (const auto& source : sources) {
        const bool own = source.starts_with("_tavro_") || source.starts_with("sqlite_");
        if (own || (definition.is_view() && source == definition.name)) continue;
        const bool optional = std::ranges::find(optional_sources, source) != optional_sources.end();
        writer.run("INSERT INTO _tavro_deps(object,kind,depends_on,optional) VALUES(?,?,?,?)", definition.name,
                   definition.kind, source, optional ? kOptional : kNeeded);
    }
    if (definition.kind != "matview") return;
    for (const auto& source : sources) {
        if (!source.starts_with(kStoredTablePrefix)) continue;
        writer.run(
            "INSERT OR IGNORE INTO _tavro_deps(object,kind,depends_on,optional) SELECT ?1,'matview',depends_on,?2 "
            "FROM _tavro_deps WHERE kind='matview' AND object=?3 AND depends_on<>?1",
            definition.name, kCopied, source.substr(kStoredTablePrefix.size()));
    }
}

void forget_dependencies(db::Connection& writer, const Definition& definition) {
    const char* other_kind = definition.kind == "view" ? "matview" : "view";
    writer.run("DELETE FROM _tavro_deps WHERE object=? AND kind IN (?,?)", definition.name, definition.kind,
               definition.is_view() ? other_kind : definition.kind.c_str());
}

std::vector<std::string> optional_sources(db::Connection& db, std::string_view view) {
    std::vector<std::string> sources;
    for (auto& row : db.query(
             "SELECT depends_on FROM _tavro_deps WHERE object=? AND kind='matview' AND optional=1 ORDER BY depends_on",
             view))
        sources.push_back(row.text(0));
    return sources;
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

Person hidden_matviews(db::Connection& db, const Person& person) {
    if (person.hidden.empty()) return person;
    std::set<std::string> tables;
    for (const auto& entry : person.hidden) tables.insert(ascii_lower(entry.substr(0, entry.find('.'))));

    Person widened = person;
    // A hidden entry may name a persisted view, whose rows can also be read from its own table.
    for (const auto& entry : person.hidden) widened.hidden.push_back(stored_table_name(entry));
    const auto hide = [&](const std::string& view) {
        widened.hidden.push_back(stored_table_name(view));
        widened.hidden.push_back(view);
    };
    for (auto& row : db.query("SELECT name, sql FROM _tavro_matviews")) {
        const auto words = sql::words(row.view(1));
        if (std::ranges::any_of(tables, [&](const auto& table) { return words.contains(table); })) hide(row.text(0));
    }
    for (const auto& dependent : dependents_of(db, tables))
        if (dependent.is_view()) hide(dependent.name);
    return widened;
}

}  // namespace tavro
