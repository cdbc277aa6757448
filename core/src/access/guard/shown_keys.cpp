#include "guard/shown_keys.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"
#include "db/sql.h"

namespace tavro {

namespace {

// An index of expressions, or of some rows, rests on every column that its definition may name.
Names columns_of_definition(db::Connection& db, const Names& columns, const std::string& index) {
    const auto words = sql::words(
        db.find<std::string>("SELECT sql FROM sqlite_master WHERE type='index' AND name=?", index).value_or(""));
    Names named;
    std::ranges::copy_if(columns, std::back_inserter(named),
                         [&](const auto& column) { return std::ranges::includes(words, sql::words(column)); });
    return named;
}

// The columns of each unique key of the table.
std::vector<Names> unique_keys(db::Connection& db, const std::string& table) {
    const auto columns = sql::table_columns(db, table);
    std::vector<Names> keys = {sql::primary_key(columns)};
    Names names;
    for (const auto& column : columns) names.push_back(column.name);
    for (auto& index : db.query("SELECT name, partial OR EXISTS (SELECT 1 FROM pragma_index_info(l.name) WHERE cid<0) "
                                "FROM pragma_index_list(?) l WHERE \"unique\" AND origin<>'pk'",
                                table)) {
        keys.push_back(index.integer(1) ? columns_of_definition(db, names, index.text(0))
                                        : db.texts("SELECT name FROM pragma_index_info(?)", index.view(0)));
    }
    return keys;
}

}  // namespace

bool sees_unmasked(const Sight& sight, const std::string& table, const std::string& column) {
    if (!sight.sees(table, column)) return false;
    return !sight.granted() || find_table(*sight.granted(), table)->find(column)->unmasked;
}

std::set<std::string> closed_key_columns(db::Connection& db, const Sight& sight, const std::string& table) {
    std::set<std::string> closed;
    if (sight.sees_everything()) return closed;
    const auto is_seen = [&](const std::string& column) {
        return column.starts_with('_') || sees_unmasked(sight, table, column);
    };
    std::vector<std::set<std::string>> seen, partly_seen;
    for (const auto& key : unique_keys(db, table))
        if (!key.empty()) (std::ranges::all_of(key, is_seen) ? seen : partly_seen).emplace_back(key.begin(), key.end());
    for (const auto& key : partly_seen) {
        // A key that holds another one whole is taken only where that one is.
        if (std::ranges::none_of(seen, [&](const auto& whole) { return std::ranges::includes(key, whole); }))
            closed.insert(key.begin(), key.end());
    }
    return closed;
}

std::string closed_key_refusal(std::string_view column) {
    return fmt::format(
        "column '{}' belongs to a key of which you do not see every column: somebody who sees the whole key writes it",
        column);
}

}  // namespace tavro
