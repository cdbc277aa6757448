#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "db/connection.h"
#include "meaning/passages.h"

// Which column of which table is searched by meaning, and the queue of rows whose passages must be computed again.
// Triggers on the table fill the queue, inside the statement that changes a row; the indexer empties it.
namespace tavro {

// The most passages that one workspace holds.
inline constexpr std::int64_t kMeaningPassageCap = 200'000;

struct MeaningDefinition {
    std::string table;
    std::string text_column;
    std::optional<std::string> speaker_column;
    std::optional<std::string> time_column;
    std::string key_column;

    // A column as SQL names it, with its table: SQLite would read a quoted name alone as a text if there is no such
    // column.
    std::string qualified(std::string_view column) const;
    // The SQL for the text of a row's key, by which the row is found again. `row` is the quoted table, NEW or OLD.
    std::string key_text(std::string_view row) const;
    bool operator==(const MeaningDefinition&) const = default;
};

// Absent unless the table's primary key has exactly one column.
std::optional<std::string> meaning_row_key_column(db::Connection& db, std::string_view table);

// Absent too when the table no longer has such a key.
std::optional<MeaningDefinition> meaning_definition_get(db::Connection& db, const std::string& table);
// In the order of the tables' names.
std::vector<MeaningDefinition> meaning_definitions(db::Connection& db);

// The rows of the table that wait in the queue.
std::int64_t meaning_pending_count(db::Connection& db, std::string_view table);

// How many more passages the workspace may hold.
std::int64_t meaning_room(db::Connection& db);
// Whether the cap is reached, or has left rows out.
bool meaning_is_capped(db::Connection& db);
// Whether there is room by now for a row that was left out.
bool has_room_for_more(db::Connection& db);
// Queues some of those rows, the shortest first. False when all of them are queued already.
bool queue_rows_with_room(db::Connection& writer);

// The passage of a query whose first columns are hash, speaker, t_start, b0 and b1.
Passage stored_passage(const db::Statement& row);

// Saves the definition, makes the triggers and queues every row. Passages that were cut from other columns are deleted.
void save_meaning_definition(db::Connection& writer, const MeaningDefinition& definition, std::string_view created_by);

// Queues every row of every table that has a definition.
void meaning_reindex_all(db::Connection& writer);

// Deletes all passages, vectors and queued rows. Definitions and triggers stay.
void reset_meaning(db::Connection& writer);

}  // namespace tavro
