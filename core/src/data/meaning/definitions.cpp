#include "meaning/definitions.h"

#include <fmt/format.h>

#include "base/text.h"
#include "catalog/tables.h"
#include "db/sql.h"
#include "guard/authorizers.h"
#include "meaning/model.h"

namespace tavro {

namespace {

// Passages rest on these columns alone. A run of a stream updates every row, also when none of its values changed.
std::string when_passages_change(const MeaningDefinition& definition) {
    std::vector<std::string> changes;
    for (const auto& column : {std::optional(definition.key_column), std::optional(definition.text_column),
                               definition.speaker_column, definition.time_column})
        if (column) changes.push_back(fmt::format("OLD.{0} IS NOT NEW.{0}", sql::ident(*column)));
    return "WHEN " + join(changes, " OR ");
}

void create_queue_triggers(db::Connection& writer, const MeaningDefinition& definition) {
    const auto queue = [&](std::string_view row) {
        return fmt::format(
            "INSERT INTO _tavro_meaning_dirty(tbl,row_key) VALUES({}, {}) ON CONFLICT(tbl,row_key) DO NOTHING;",
            sql::literal(definition.table), definition.key_text(row));
    };
    const auto create = [&](char suffix, std::string_view event, std::string_view when, const std::string& body) {
        // The write authorizer lets triggers with this prefix fill the queue. No table has a colon in its name, so no
        // history trigger of another table has this name.
        const auto name = sql::ident(fmt::format("{}{}_mq:{}", kHistoryTrigger, definition.table, suffix));
        writer.run("DROP TRIGGER IF EXISTS main." + name);
        writer.run(fmt::format("CREATE TRIGGER {} AFTER {} ON {} {} BEGIN {} END", name, event,
                               sql::ident(definition.table), when, body));
    };
    create('i', "INSERT", "", queue("NEW"));
    create('u', "UPDATE", when_passages_change(definition), queue("NEW") + " " + queue("OLD"));
    create('d', "DELETE", "", queue("OLD"));
}

void mark_meaning_dirty(db::Connection& writer, const MeaningDefinition& definition) {
    const auto table = sql::ident(definition.table);
    writer.run(fmt::format("INSERT OR IGNORE INTO _tavro_meaning_dirty(tbl,row_key) SELECT ?, {} FROM {}",
                           definition.key_text(table), table),
               definition.table);
}

}  // namespace

std::string MeaningDefinition::qualified(std::string_view column) const {
    return sql::ident(table) + "." + sql::ident(column);
}

std::string MeaningDefinition::key_text(std::string_view row) const {
    // SQLite's text of a real number has 15 digits, which may be the key of no row or of another one.
    return fmt::format(
        "CASE WHEN typeof({0})='real' AND CAST(CAST({0} AS TEXT) AS REAL)<>{0} THEN printf('%!.17g', {0}) "
        "ELSE CAST({0} AS TEXT) END",
        fmt::format("{}.{}", row, sql::ident(key_column)));
}

std::optional<std::string> meaning_row_key_column(db::Connection& db, std::string_view table) {
    const auto key = sql::primary_key(sql::table_columns(db, table));
    return key.size() == 1 ? std::optional(key.front()) : std::nullopt;
}

std::optional<MeaningDefinition> meaning_definition_get(db::Connection& db, const std::string& table) {
    for (auto& row : db.query("SELECT col, speaker_col, time_col FROM _tavro_meaning WHERE tbl=?", table)) {
        if (auto key = meaning_row_key_column(db, table))
            return MeaningDefinition{table, row.text(0), row.maybe_text(1), row.maybe_text(2), std::move(*key)};
    }
    return std::nullopt;
}

std::vector<MeaningDefinition> meaning_definitions(db::Connection& db) {
    std::vector<MeaningDefinition> definitions;
    for (auto& row : db.query("SELECT tbl FROM _tavro_meaning ORDER BY tbl"))
        if (auto definition = meaning_definition_get(db, row.text(0))) definitions.push_back(std::move(*definition));
    return definitions;
}

std::int64_t meaning_pending_count(db::Connection& db, std::string_view table) {
    return db.count("SELECT count(*) FROM _tavro_meaning_dirty WHERE tbl=?", table);
}

std::int64_t meaning_room(db::Connection& db) {
    return kMeaningPassageCap - db.count("SELECT passages FROM _tavro_passage_total");
}

bool meaning_is_capped(db::Connection& db) {
    return meaning_room(db) <= 0 || db.count("SELECT EXISTS(SELECT 1 FROM _tavro_meaning_left_out)") != 0;
}

bool has_room_for_more(db::Connection& db) {
    return db.count("SELECT EXISTS(SELECT 1 FROM _tavro_meaning_left_out WHERE lacks<=?)", meaning_room(db)) != 0;
}

bool queue_rows_with_room(db::Connection& writer) {
    return writer.run(
               "INSERT OR IGNORE INTO _tavro_meaning_dirty(tbl,row_key) "
               "SELECT tbl, row_key FROM _tavro_meaning_left_out WHERE lacks<=? ORDER BY lacks LIMIT 32",
               meaning_room(writer)) > 0;
}

Passage stored_passage(const db::Statement& row) {
    return {.hash = row.text(0),
            .speaker = row.maybe_text(1),
            .t_start = row.maybe_text(2),
            .b0 = static_cast<std::size_t>(row.integer(3)),
            .b1 = static_cast<std::size_t>(row.integer(4))};
}

void save_meaning_definition(db::Connection& writer, const MeaningDefinition& definition, std::string_view created_by) {
    if (meaning_definition_get(writer, definition.table) != definition) delete_table_passages(writer, definition.table);
    writer.run(
        "INSERT OR REPLACE INTO _tavro_meaning(tbl, col, speaker_col, time_col, model, created_by) VALUES(?,?,?,?,?,?)",
        definition.table, definition.text_column, definition.speaker_column, definition.time_column, kMeaningModelName,
        created_by);
    create_queue_triggers(writer, definition);
    mark_meaning_dirty(writer, definition);
}

void meaning_reindex_all(db::Connection& writer) {
    for (const auto& definition : meaning_definitions(writer)) mark_meaning_dirty(writer, definition);
}

void reset_meaning(db::Connection& writer) {
    writer.batch(
        "DELETE FROM _tavro_vectors; DELETE FROM _tavro_passages; DELETE FROM _tavro_meaning_dirty;"
        "DELETE FROM _tavro_meaning_left_out");
}

}  // namespace tavro
