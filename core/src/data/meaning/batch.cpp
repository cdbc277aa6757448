#include "meaning/batch.h"

#include <fmt/format.h>
#include <spdlog/spdlog.h>

#include <algorithm>

#include "db/sql.h"
#include "meaning/vectors.h"

namespace tavro {

namespace {

constexpr std::size_t kBatchRows = 32;

std::string row_query(const MeaningDefinition& definition) {
    const auto as_text = [&](const std::optional<std::string>& column) {
        return column ? fmt::format("CAST({} AS TEXT)", definition.qualified(*column)) : "NULL";
    };
    return fmt::format("SELECT {}, {}, {} FROM {} WHERE {} = ?", definition.qualified(definition.text_column),
                       as_text(definition.speaker_column), as_text(definition.time_column),
                       sql::ident(definition.table), definition.qualified(definition.key_column));
}

}  // namespace

IndexBatch::IndexBatch(db::Connection& db, std::string table, const std::string& first_key, std::size_t dimension)
    : table_(std::move(table)), dimension_(dimension), definition_(meaning_definition_get(db, table_)) {
    for (auto& queued :
         db.query("SELECT row_key FROM _tavro_meaning_dirty WHERE tbl=? AND row_key>=? ORDER BY row_key LIMIT ?",
                  table_, first_key, kBatchRows))
        rows_.push_back({.key = queued.text(0), .state = read_state(db, queued.text(0))});
    plan_passages(meaning_room(db));
}

IndexBatch::RowState IndexBatch::read_state(db::Connection& db, const std::string& key) const {
    RowState state;
    if (!definition_) return state;
    for (auto& row : db.query(row_query(*definition_), key))
        if (row.type(0) == SQLITE_TEXT) state = {.text = row.text(0), .speaker = row.text(1), .time = row.text(2)};
    for (auto& row : db.query("SELECT hash, speaker, t_start, b0, b1, length(vec) FROM _tavro_passages p "
                              "LEFT JOIN _tavro_vectors v ON v.id=p.id WHERE tbl=? AND row_key=? ORDER BY seq",
                              table_, key)) {
        state.stored.push_back(stored_passage(row));
        state.has_all_vectors &= static_cast<std::size_t>(row.integer(5)) == dimension_ * sizeof(float);
    }
    return state;
}

void IndexBatch::plan_passages(std::int64_t room) {
    for (auto& row : rows_) {
        auto passages = split_passages(row.state.text, row.state.speaker, row.state.time);
        if (passages == row.state.stored && row.state.has_all_vectors) continue;
        const auto added = std::ssize(passages) - std::ssize(row.state.stored);
        if (added > 0 && added > room) {
            row.lacks = added;
            continue;
        }
        room -= added;
        row.passages = std::move(passages);
    }
}

std::string IndexBatch::next_key() const { return rows_.size() < kBatchRows ? "" : rows_.back().key + '\0'; }

std::vector<std::string_view> IndexBatch::texts() const {
    std::vector<std::string_view> texts;
    for (const auto& row : rows_) {
        if (!row.passages) continue;
        for (const auto& passage : *row.passages) texts.push_back(passage.text_in(row.state.text));
    }
    return texts;
}

void IndexBatch::set_vectors(std::vector<std::vector<float>> vectors) {
    auto next = vectors.begin();
    for (auto& row : rows_) {
        if (!row.passages) continue;
        while (row.vectors.size() < row.passages->size()) row.vectors.push_back(std::move(*next++));
        if (std::ranges::none_of(row.vectors, [](const auto& vector) { return vector.empty(); })) continue;
        // The log is not encrypted, and a key may be somebody's name or address, so it names the table alone.
        spdlog::warn("search by meaning: the model failed on a row of '{}', which is not indexed", table_);
        row.passages.reset();
    }
}

void IndexBatch::save(db::Connection& writer) const {
    if (meaning_definition_get(writer, table_) != definition_) return;
    for (const auto& row : rows_) {
        if (read_state(writer, row.key) != row.state) continue;
        if (row.passages) save_passages(writer, row);
        writer.run("DELETE FROM _tavro_meaning_dirty WHERE tbl=? AND row_key=?", table_, row.key);
        writer.run("DELETE FROM _tavro_meaning_left_out WHERE tbl=? AND row_key=?", table_, row.key);
        if (row.lacks > 0) writer.run("INSERT INTO _tavro_meaning_left_out VALUES(?,?,?)", table_, row.key, row.lacks);
    }
}

void IndexBatch::save_passages(db::Connection& writer, const Row& row) const {
    writer.run("DELETE FROM _tavro_vectors WHERE id IN (SELECT id FROM _tavro_passages WHERE tbl=? AND row_key=?)",
               table_, row.key);
    writer.run("DELETE FROM _tavro_passages WHERE tbl=? AND row_key=?", table_, row.key);
    for (std::size_t seq = 0; seq < row.passages->size(); ++seq) {
        const Passage& passage = (*row.passages)[seq];
        writer.run(
            "INSERT INTO _tavro_passages(tbl,row_key,col,seq,b0,b1,speaker,t_start,hash) VALUES(?,?,?,?,?,?,?,?,?)",
            table_, row.key, definition_->text_column, seq, passage.b0, passage.b1, passage.speaker, passage.t_start,
            passage.hash);
        writer.run("INSERT INTO _tavro_vectors(id, vec) VALUES(?,?)", writer.last_insert_id(),
                   vector_blob(row.vectors[seq]));
    }
}

}  // namespace tavro
