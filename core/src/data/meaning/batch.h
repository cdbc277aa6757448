#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "db/connection.h"
#include "meaning/definitions.h"
#include "meaning/passages.h"

namespace tavro {

// Some queued rows of one table on their way into the index: read, then embedded without any lock, then saved. A row
// leaves the queue only in the transaction that saves it, so neither a crash nor a failure loses one.
class IndexBatch {
  public:
    // Reads the next rows of the table's queue, from that key on, and finds out which need new passages.
    IndexBatch(db::Connection& db, std::string table, const std::string& first_key, std::size_t dimension);

    // Where the next batch begins: after this one, or at the start again when this one reached the end of the queue.
    std::string next_key() const;

    // The passages that need a vector. The views hold for as long as this lives.
    std::vector<std::string_view> texts() const;
    // One for each of those texts. An empty one says that the model failed on it; its row keeps its old passages.
    void set_vectors(std::vector<std::vector<float>> vectors);

    // Writes the passages, takes the rows off the queue and notes those for which there was no room. A row that has
    // changed since it was read stays queued.
    void save(db::Connection& writer) const;

  private:
    // Everything that decides what becomes of a row.
    struct RowState {
        std::string text, speaker, time;
        std::vector<Passage> stored;
        bool has_all_vectors = true;
        bool operator==(const RowState&) const = default;
    };
    struct Row {
        std::string key;
        RowState state = {};
        // Absent when the row keeps the passages that it has.
        std::optional<std::vector<Passage>> passages = {};
        std::vector<std::vector<float>> vectors = {};
        // The passages that it needs beyond those that it has, when there is no room for them.
        std::int64_t lacks = 0;
    };

    RowState read_state(db::Connection& db, const std::string& key) const;
    void plan_passages(std::int64_t room);
    void save_passages(db::Connection& writer, const Row& row) const;

    const std::string table_;
    const std::size_t dimension_;
    // Absent when the table has none any more; its rows are then only taken off the queue.
    const std::optional<MeaningDefinition> definition_;
    std::vector<Row> rows_;
};

}  // namespace tavro
