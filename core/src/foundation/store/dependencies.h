#pragma once

#include <functional>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "db/connection.h"

// What each definition reads: the rows of `_tavro_deps`.
namespace tavro {

// The values of the column `optional`: a source is needed, or a persisted view can do without it.
inline constexpr int kNeededSource = 0, kOptionalSource = 1;

// A view, a check and a question may share a name; a view and a persisted view may not.
struct Definition {
    std::string kind;  // "view", "matview" (a persisted view), "check" or "question"
    std::string name;

    // Views can be read like tables; checks and questions only read.
    bool is_view() const { return kind == "view" || kind == "matview"; }
    auto operator<=>(const Definition&) const = default;
};

// The table that holds the rows of a persisted view.
std::string stored_table_name(std::string_view view);
bool is_stored_table(std::string_view name);

// Every (table, column) that the SQL reads as SQLite resolves it, inside its views too. The column is empty where none
// is taken, and the table may be a common table expression. Throws when the SQL does not compile.
std::set<std::pair<std::string, std::string>> columns_read(db::Connection& db, const std::string& sql);

// The tables and views that the SQL reads, those inside its views included. An SQL text that does not compile counts
// for every known table whose name it mentions and that `counts_mention` accepts.
std::set<std::string> sources_of(db::Connection& db, const std::string& sql,
                                 const std::function<bool(std::string_view)>& counts_mention = nullptr);

// The definitions of all that the SQL reads: while they stay the same, it means the same. The stored rows of a
// persisted view are another table after each refresh, whose definition is the same.
std::string definitions_read(db::Connection& db, const std::string& sql);

// Replaces what is recorded about the definition by the sources of its SQL and its optional ones. The connection is the
// writer, in the transaction that saves the definition.
void record_dependencies(db::Connection& writer, const Definition& definition, const std::string& sql,
                         std::span<const std::string> optional_sources = {});
void forget_dependencies(db::Connection& writer, const Definition& definition);

// Earlier builds did not record the sources of the questions that they took over from metrics.
void record_sources_of_metrics(db::Connection& writer);

// The sources that a persisted view can do without.
std::vector<std::string> optional_sources(db::Connection& db, std::string_view view);

// The names with all that they read, directly or through views, as it was recorded. In lower case.
std::set<std::string> with_recorded_sources(db::Connection& db, const std::set<std::string>& names);

// Everything that is built on these tables, directly or through views, in the order of the names.
std::vector<Definition> dependents_of(db::Connection& db, const std::set<std::string>& tables);

}  // namespace tavro
