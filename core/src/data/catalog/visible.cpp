#include "catalog/visible.h"

#include <fmt/format.h>

#include "base/text.h"
#include "catalog/tables.h"
#include "guard/authorizers.h"

namespace tavro {

namespace {

[[noreturn]] void refuse_unknown_table(db::Connection& db, const Sight& sight, std::string_view table) {
    std::vector<std::string> known;
    for (auto& row : db.query("SELECT name FROM _tavro_tables WHERE kind='table' ORDER BY name"))
        if (sight.sees(row.view(0))) known.push_back(row.text(0));
    throw Error(fmt::format("table '{}' unknown. Tables in this space: {}.", table, join(known, ", ")));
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

void refuse_deciding_table(const Sight& sight, std::string_view table) {
    if (sight.rests_on(table)) throw Error("refused: " + deciding_table_refusal(table));
}

bool sees_every_value(const Sight& sight, const std::string& table, const std::string& column) {
    if (!sight.sees(table, column)) return false;
    return !sight.granted() || find_table(*sight.granted(), table)->find(column)->plain;
}

bool sees_unmasked(const Sight& sight, const std::string& table, const std::string& column) {
    if (!sight.sees(table, column)) return false;
    return !sight.granted() || find_table(*sight.granted(), table)->find(column)->unmasked;
}

void refuse_taken_name(std::string_view name) {
    throw Error(fmt::format("'{}' exists and is not in your rights: choose another name", name));
}

std::vector<std::string> names_of(const std::vector<VisibleField>& fields) {
    std::vector<std::string> names;
    for (const auto& field : fields) names.push_back(field.name);
    return names;
}

}  // namespace tavro
