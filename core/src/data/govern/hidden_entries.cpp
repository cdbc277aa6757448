/*
 * Looks up hidden entries among the tables and views of the workspace and proposes a near name for
 * those that match nothing. An entry is resolved as a table or as table.column, first by the same
 * name without regard to case, then by similarity; what comes back different from the entry is
 * reported.
 */
#include "govern/hidden_entries.h"

#include <algorithm>

#include "base/similar.h"
#include "base/text.h"
#include "policy/effective.h"

namespace tavro {

namespace {

using Name = std::optional<std::string>;

UserTables tables_and_views(db::Connection& db) {
    auto known = user_tables(db);
    // The left join keeps a view that has no recorded columns.
    for (auto& row : db.query("SELECT t.name, c.name FROM _tavro_tables t LEFT JOIN _tavro_columns c "
                              "ON c.table_name=t.name WHERE t.kind='view'"))
        known[row.text(0)].push_back(row.text(1));
    return known;
}

Name same_name(std::string_view written, const std::vector<std::string>& known) {
    const auto same = std::ranges::find_if(known, [&](const auto& name) { return ascii_iequals(name, written); });
    return same == known.end() ? std::nullopt : Name(*same);
}

Name same_or_similar(std::string_view written, const std::vector<std::string>& known) {
    const auto same = same_name(written, known);
    return same ? same : name_meant(written, known);
}

// The entry itself when it names something.
Name entry_meant(const UserTables& known, const std::string& entry) {
    std::vector<std::string> tables;
    for (const auto& [table, columns] : known) tables.push_back(table);
    const auto dot = entry.find('.');
    if (dot == entry.npos) return same_or_similar(entry, tables);

    const auto name = entry.substr(0, dot), column = entry.substr(dot + 1);
    // An exact match comes first, so that a table really called main wins over the prefix, and the
    // prefix over a merely similar name.
    auto table = same_name(name, tables);
    // SQL also writes a table as main.salaries.
    if (!table && ascii_iequals(name, "main")) return entry_meant(known, column);
    if (!table) table = name_meant(name, tables);
    if (column.empty() || column == "*") return table;
    const auto meant = table ? same_or_similar(column, known.at(*table)) : std::nullopt;
    return meant ? Name(*table + "." + *meant) : std::nullopt;
}

}  // namespace

Json unknown_hidden_entries(Store& store, const std::vector<std::string>& entries) {
    const auto known = tables_and_views(*store_reader(store));
    Json unknown = Json::object();
    for (const auto& entry : entries) {
        const auto meant = entry_meant(known, entry);
        // Case alone makes no difference, but "salaries.*" resolves to "salaries" and is therefore
        // reported with that name.
        if (!meant || !ascii_iequals(*meant, entry)) unknown[entry] = meant ? Json(*meant) : Json();
    }
    return unknown;
}

}  // namespace tavro
