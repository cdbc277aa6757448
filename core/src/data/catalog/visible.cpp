#include "catalog/visible.h"

#include <fmt/format.h>

#include "base/text.h"
#include "catalog/tables.h"

namespace tavro {

namespace {

[[noreturn]] void refuse_unknown_table(db::Connection& db, const Sight& sight, std::string_view table) {
    std::vector<std::string> known;
    for (auto& row : db.query("SELECT name FROM _tavro_tables WHERE kind='table' ORDER BY name"))
        if (sight.sees(row.view(0))) known.push_back(row.text(0));
    throw Error(fmt::format("table '{}' unknown. Tables in this space: {}.", table, join(known, ", ")));
}

}  // namespace

std::vector<VisibleField> visible_columns(db::Connection& db, const Sight& sight, std::string_view table) {
    if (!catalogued_table(db, table) || !sight.sees(table)) refuse_unknown_table(db, sight, table);
    std::vector<VisibleField> fields;
    for (auto& row : db.query("SELECT p.name, coalesce(nullif(c.type, ''), lower(p.type)), coalesce(c.description, '') "
                              "FROM pragma_table_info(?1) p "
                              "LEFT JOIN _tavro_columns c ON c.table_name=?1 AND c.name=p.name ORDER BY p.cid",
                              table)) {
        if (sight.sees(table, row.view(0)))
            fields.push_back({row.text(0), row.text(1), row.text(2), sight.mask(table, row.view(0))});
    }
    return fields;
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
