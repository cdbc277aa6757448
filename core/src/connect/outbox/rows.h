#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "db/statement_cache.h"
#include "outbox/payload.h"

// The rows of a write-back table, as the outbox names and marks them.
namespace tavro {

struct RowKey {
    std::string source_id;
    std::string connection;

    // As an entry stores it: the JSON list of the two.
    std::string text() const;
};
// What is missing is empty, and so is all of a text that is no list of texts.
RowKey parse_row_key(std::string_view text);

// The `_source_id` of a new row, until the provider has given it one.
std::string new_pending_id();
bool is_pending_id(std::string_view source_id);

// The values of `_sync_state`.
enum class SyncState { synced, pending_create, pending_update, failed, conflict };
std::string_view state_word(SyncState state);

// False after a purge, also when a plain table has taken the name since.
bool stream_table_exists(db::Connection& db, std::string_view table);

// These two do nothing when there is no such row.
void set_sync_state(db::StatementCache& sql, std::string_view table, const RowKey& row, SyncState state,
                    std::optional<std::string_view> error = {});
// The values are {column: value}.
void set_row_values(db::StatementCache& sql, std::string_view table, const RowKey& row, const Json& values);

struct SyncedRow {
    RowKey key;
    std::string state;
    RecordVersion version;
    bool is_deleted_there;
};
// The row that holds a record of the provider. In a table keyed without the connection it may be another connection's.
std::optional<SyncedRow> find_record_row(db::StatementCache& sql, std::string_view table, const RowKey& record,
                                         bool keyed_by_connection);

// Removes a row that waits to be created or failed to be. A row in any other state stays.
void remove_uncreated_row(db::StatementCache& sql, std::string_view table, const RowKey& row);

}  // namespace tavro
