#include "transfer/copying.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "base/crypto.h"
#include "base/text.h"
#include "db/sql.h"
#include "transfer/contents.h"

namespace tavro {

namespace {

// SQLite begins a stored definition with its own spelling of these words, and has checked on attaching the file that
// it defines the object which it is listed for. The words keep out virtual tables and temporary objects.
void run_definition(db::Connection& db, const std::string& name, const std::string& definition) {
    for (const auto* words : {"CREATE TABLE ", "CREATE VIEW ", "CREATE INDEX ", "CREATE UNIQUE INDEX "}) {
        if (!definition.starts_with(words)) continue;
        db.prepare_only(definition).step();
        return;
    }
    refuse_imported_name(name);
}

std::optional<std::string> definition_of(db::Connection& db, std::string_view type, std::string_view name) {
    return db.find<std::string>("SELECT sql FROM src.sqlite_master WHERE type=? AND name=?", type, name);
}

// In the order of the file.
Names shared_columns(db::Connection& db, const std::string& table) {
    return db.texts(
        "SELECT name FROM pragma_table_info(?1,'src') "
        "WHERE name IN (SELECT name FROM pragma_table_info(?1,'main')) ORDER BY cid",
        table);
}

void copy_indexes(db::Connection& db, const std::string& table) {
    std::vector<std::pair<std::string, std::string>> indexes;
    for (auto& row : db.query(
             "SELECT name, sql FROM src.sqlite_master WHERE type='index' AND tbl_name=? AND sql IS NOT NULL", table))
        indexes.emplace_back(row.text(0), row.text(1));
    for (const auto& [name, definition] : indexes) run_definition(db, name, definition);
}

// The history names rows by their keys, so the automatic key of a deleted row must not be given out again.
void copy_last_key(db::Connection& db, const std::string& table) {
    if (!file_has_table(db, "sqlite_sequence")) return;
    db.run("DELETE FROM main.sqlite_sequence WHERE name=?", table);
    db.run("INSERT INTO main.sqlite_sequence SELECT name, seq FROM src.sqlite_sequence WHERE name=?", table);
}

// Half of a SHA-256 tells rows apart as surely as the whole, and a long history takes half the memory.
using Fingerprint = std::array<std::uint8_t, 16>;

// Covers every column but the first, which is the id.
Fingerprint fingerprint(const db::Statement& row) {
    std::string values;
    for (int column = 1; column < row.columns(); ++column) {
        const int type = row.type(column);
        const auto value = row.view(column);
        values.append(fmt::format("{}:{}:", type, value.size())).append(value);
    }
    Fingerprint half;
    std::copy_n(sha256(values).begin(), half.size(), half.begin());
    return half;
}

// Lists the ids of the file's rows that the workspace holds already. No index finds an equal row among the thousands of
// changes that one record can have, so a comparison in SQL would take quadratic time.
void list_held_rows(db::Connection& db, const std::string& table, const Names& columns) {
    const auto rows_of = [&](std::string_view schema) {
        return db.query(fmt::format("SELECT id, {} FROM {}.{}", sql::idents(columns), schema, sql::ident(table)));
    };
    std::vector<Fingerprint> own;
    for (auto& row : rows_of("main")) own.push_back(fingerprint(row));
    if (own.empty()) return;
    std::ranges::sort(own);
    auto list = db.prepare("INSERT INTO temp._tavro_held VALUES(?)");
    for (auto& row : rows_of("src")) {
        if (!std::ranges::binary_search(own, fingerprint(row))) continue;
        list.bind_all(row.integer(0)).step();
        list.reset();
    }
}

void append_missing_rows(db::Connection& db, const std::string& table, const Names& columns) {
    db.run("CREATE TEMP TABLE _tavro_held(id INTEGER PRIMARY KEY)");
    list_held_rows(db, table, columns);
    db.run(fmt::format("INSERT INTO main.{0}({1}) SELECT {1} FROM src.{0} WHERE id NOT IN temp._tavro_held ORDER BY id",
                       sql::ident(table), sql::idents(columns)));
    db.run("DROP TABLE temp._tavro_held");
}

}  // namespace

bool file_has_table(db::Connection& db, std::string_view name) { return definition_of(db, "table", name).has_value(); }

std::int64_t copy_table(db::Connection& db, const std::string& name) {
    const auto definition = definition_of(db, "table", name);
    if (!definition) throw Error(fmt::format("table '{}' has no definition in the export", name));
    run_definition(db, name, *definition);
    // The indexes come before the rows, because building one afterwards sorts the whole table in memory.
    copy_indexes(db, name);
    const auto rows = db.run(fmt::format("INSERT INTO main.{0}({1}) SELECT {1} FROM src.{0}", sql::ident(name),
                                         sql::idents(shared_columns(db, name))));
    copy_last_key(db, name);
    return rows;
}

bool copy_view(db::Connection& db, const std::string& name) {
    const auto definition = definition_of(db, "view", name);
    if (definition) run_definition(db, name, *definition);
    return definition.has_value();
}

void transfer_copy_table(db::Connection& db, const CatalogueTable& table) {
    using enum Importing::Merge;
    const std::string name(table.name);
    const auto& [merge, condition] = table.importing;
    if (merge == none || !file_has_table(db, name)) return;
    auto columns = shared_columns(db, name);
    if (merge == append) std::erase(columns, "id");
    if (columns.empty()) return;
    if (merge == append) return append_missing_rows(db, name, columns);
    Names values;
    for (const auto& column : columns)
        values.push_back(column == "version" ? fmt::format("min(version, {})", kLargestImportedNumber)
                                             : sql::ident(column));
    // The order of the rows is kept, because it is the order in which columns are described.
    db.run(fmt::format("INSERT OR {} INTO main.{}({}) SELECT {} FROM src.{} WHERE {} ORDER BY rowid",
                       merge == keep ? "IGNORE" : "REPLACE", sql::ident(name), sql::idents(columns), join(values, ", "),
                       sql::ident(name), condition));
}

void skip_imported_run_ids(db::Connection& db) {
    constexpr std::string_view kRuns = "_tavro_connector_runs";
    if (!file_has_table(db, "sqlite_sequence")) return;
    const auto last_id = [&](std::string_view schema) {
        return db.count(fmt::format("SELECT max(seq) FROM {}.sqlite_sequence WHERE name=?", schema), kRuns);
    };
    const auto last = std::max(last_id("main"), std::min(last_id("src"), kLargestImportedNumber));
    db.run("DELETE FROM main.sqlite_sequence WHERE name=?", kRuns);
    db.run("INSERT INTO main.sqlite_sequence VALUES(?,?)", kRuns, last);
}

}  // namespace tavro
