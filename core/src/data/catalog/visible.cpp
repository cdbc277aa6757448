#include "catalog/visible.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/text.h"
#include "catalog/stream_tables.h"
#include "catalog/tables.h"
#include "guard/authorizers.h"
#include "guard/errors.h"

namespace tavro {

namespace {

bool reads_active_view(const Sight& sight, const std::string& table, const std::string& view) {
    const auto& person = sight.person();
    if (person.hides_table(view)) return false;
    // Under a policy the view reads what the policy shows. Otherwise one hidden column closes the whole view.
    return sight.granted() ? sees_unmasked(sight, table, "_deleted_at") : !hides_part_of(person, table);
}

[[noreturn]] void refuse_unknown_table(db::Connection& db, const Sight& sight, std::string_view table) {
    for (const auto& [source, view] : stream_active_views(db)) {
        if (view != table || !reads_active_view(sight, source, view)) continue;
        throw Error(
            fmt::format("'{0}' is no table but the view of the rows of '{1}' that were not deleted, with the "
                        "same columns: read it with `sql_query`, and name '{1}' here",
                        view, source));
    }
    std::vector<std::string> known;
    for (auto& row : db.query("SELECT name FROM _tavro_tables WHERE kind='table' ORDER BY name"))
        if (may_know_of(sight, row.text(0))) known.push_back(row.text(0));
    throw Error(fmt::format("table '{}' unknown. Tables in this space: {}.", table,
                            known.empty() ? "none" : join(known, ", ")));
}

// The pragma gives the columns of each table in their order, and CROSS JOIN keeps SQLite from changing it.
constexpr std::string_view kFields =
    "SELECT t.name, p.name, coalesce(nullif(c.type, ''), lower(p.type)), coalesce(c.description, '') "
    "FROM _tavro_tables t CROSS JOIN pragma_table_info(t.name) p "
    "LEFT JOIN _tavro_columns c ON c.table_name=t.name AND c.name=p.name WHERE t.kind='table' {}";

void add_if_seen(std::vector<VisibleField>& fields, const Sight& sight, const db::Statement& row) {
    const auto table = row.view(0), column = row.view(1);
    if (sight.sees(table, column)) fields.push_back({row.text(1), row.text(2), row.text(3), sight.mask(table, column)});
}

// Every unique key of the table, its primary key first, without those of the system. Expressions have no name.
std::vector<Names> unique_keys(db::Connection& db, const std::string& table) {
    std::vector<Names> keys = {db.texts("SELECT name FROM pragma_table_info(?) WHERE pk>0 ORDER BY pk", table)};
    for (const auto& index :
         db.texts("SELECT name FROM pragma_index_list(?) WHERE \"unique\" AND NOT partial AND origin<>'pk'", table))
        keys.push_back(db.texts("SELECT coalesce(name, '_') FROM pragma_index_info(?) ORDER BY seqno", index));
    std::erase_if(keys, [](const Names& key) {
        return key.empty() || std::ranges::any_of(key, [](const auto& column) { return column.starts_with('_'); });
    });
    return keys;
}

}  // namespace

std::vector<VisibleField> visible_columns(db::Connection& db, const Sight& sight, std::string_view table) {
    if (!catalogued_table(db, table) || !sight.sees(table)) refuse_unknown_table(db, sight, table);
    std::vector<VisibleField> fields;
    for (auto& row : db.query(fmt::format(kFields, "AND t.name=?"), table)) add_if_seen(fields, sight, row);
    return fields;
}

std::map<std::string, std::vector<VisibleField>> visible_columns_by_table(db::Connection& db, const Sight& sight) {
    std::map<std::string, std::vector<VisibleField>> tables;
    for (auto& row : db.query(fmt::format(kFields, "")))
        if (sight.sees(row.view(0))) add_if_seen(tables[row.text(0)], sight, row);
    return tables;
}

std::map<std::string, std::string> visible_active_views(db::Connection& db, const Sight& sight) {
    auto views = stream_active_views(db);
    std::erase_if(views, [&](const auto& entry) { return !reads_active_view(sight, entry.first, entry.second); });
    return views;
}

void refuse_active_view(db::Connection& db, const Sight& sight, std::string_view view) {
    const auto table = table_of_active_view(db, view);
    if (!table) return;
    if (!sight.sees(*table)) refuse_taken_name(view);
    throw Error(fmt::format(
        "'{}' is the view of the rows of '{}' that its provider still has, and stays as long as that table: "
        "define a view of another name that reads it",
        view, *table));
}

// Whatever changes a table, drops it or takes its name asks this.
// (BorrowedSight.AMemberChangesNoTableThatTheirPolicyReads)
void refuse_deciding_table(const Sight& sight, std::string_view table) {
    if (sight.decides(table)) throw Error("refused: " + deciding_table_refusal(table));
}

// Whatever stores a caller's own values asks this and closed_key_columns. (GuessedValues.*, UnseenValues.*)
void refuse_keyed_column(const Sight& sight, const std::string& table, const std::string& column, std::size_t number) {
    const auto* seen = sight.granted() ? find_table(*sight.granted(), table) : nullptr;
    const auto* mask = seen ? seen->find(column) : nullptr;
    if (!mask || !mask->keyed) return;
    throw Error(
        fmt::format("row {}: column '{}' is shown to you through a mask that values of your own could undo: "
                    "leave the column out, somebody who sees it unmasked writes it",
                    number, column));
}

// Whatever looks for a row by a caller's own values asks this first. (GuessedValues.*, UnseenValues.*)
void require_row_key(db::Connection& db, const Sight& sight, const std::string& table, const Names& columns) {
    const std::set<std::string> given(columns.begin(), columns.end());
    Names seen;
    for (const auto& key : unique_keys(db, table)) {
        if (!std::ranges::all_of(key, [&](const auto& column) { return sees_unmasked(sight, table, column); }))
            continue;
        if (given == std::set(key.begin(), key.end())) return;
        seen.push_back(join(key, " + "));
    }
    throw Error(fmt::format(
        "{} Such keys: {}",
        sight.sees_every_column(table)
            ? fmt::format("a row of '{}' is found by its whole primary key, or by all columns of a unique one.", table)
            : fmt::format(
                  "something of '{}' is kept from you: a row is found by a whole key that you see unmasked, and "
                  "by nothing else.",
                  table),
        seen.empty() ? "none" : join(seen, ", ")));
}

void refuse_taken_name(std::string_view name) {
    throw Error(fmt::format("'{}' exists and is not in your rights: choose another name", name));
}

}  // namespace tavro
