/*
 * Quotes names and texts for SQL by doubling the quote character inside them, and looks up or
 * checks the names of tables and columns.
 */
#include "db/sql.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/text.h"

namespace tavro::sql {

// For example, `a"b` becomes `"a""b"`, which SQL reads as one name.
std::string ident(std::string_view name) { return '"' + replace_all(name, "\"", "\"\"") + '"'; }

std::string idents(std::span<const std::string> names) {
    std::string list;
    for (const auto& name : names) {
        if (!list.empty()) list += ',';
        list += ident(name);
    }
    return list;
}

std::string literal(std::string_view text) { return '\'' + replace_all(text, "'", "''") + '\''; }

std::vector<Column> table_columns(db::Connection& db, std::string_view table) {
    std::vector<Column> columns;
    // In each row of table_info, column 1 is the name, 2 the declared type and 5 the position in
    // the primary key.
    for (auto& row : db.query("PRAGMA table_info(" + ident(table) + ")"))
        columns.push_back({row.text(1), row.text(2), static_cast<int>(row.integer(5))});
    return columns;
}

bool table_exists(db::Connection& db, std::string_view name) {
    return db.count("SELECT count(*) FROM sqlite_master WHERE type='table' AND name=?", name) > 0;
}

void check_object_name(std::string_view name, std::string_view kind) {
    const auto allowed = [](char c) { return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '_'; };
    // The test for an empty name must stay first, because `name[0]` is read after it. Names
    // starting with `sqlite` are refused, as SQLite reserves `sqlite_` for itself.
    const bool valid = !name.empty() && name.size() <= 41 && name[0] >= 'a' && name[0] <= 'z' &&
                       std::ranges::all_of(name, allowed) && !name.starts_with("sqlite");
    if (!valid) {
        throw Error(fmt::format("{} '{}' is invalid: a-z, 0-9, _ ; must start with a letter ; 41 characters max", kind,
                                name));
    }
}

}  // namespace tavro::sql
