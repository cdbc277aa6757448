#pragma once

#include "catalog/stream_tables.h"
#include "outbox/entry.h"

// The provider changed a record while a change of its row was waiting. A run or the sender finds that out. Where both
// changed the same column, neither version wins until a person decides. A `record` here is a row as `map_stream_record`
// makes it, without the columns that the provider did not show.
namespace tavro {

// The newest version of the record that Tavro knows: a conflict knows a newer one than its row.
RecordVersion known_version(const SyncedRow& row, const OutboxEntry& entry);

// Whether the provider's record, which is no older copy, has another value in a column that the entry changes, or was
// deleted. A colleague may have made the same change.
bool is_conflict(const OutboxEntry& entry, const SyncedRow& row, const Json& record);

// Bases the entry's change on this version of the record. Where it changes nothing, it gets the provider's values: a
// handler that sends the whole row would otherwise undo what colleagues have changed.
void rebase_entry(OutboxEntry& entry, const StreamSpec& stream, const Json& record);
// The same for an entry that waits, and for its row.
void rebase_waiting_entry(db::StatementCache& sql, const StreamSpec& stream, OutboxEntry& entry, const Json& record);

// Fails the entry, with the provider's version in its payload, and then marks its row.
void mark_conflict(db::StatementCache& sql, const OutboxEntry& entry, const Json& record);

// What a person has to decide on an entry with `theirs`: {column: value} as the provider has it, of the columns that
// somebody here has written otherwise.
Json conflicting_values(const OutboxPayload& payload);

// What becomes of a waiting entry when the provider shows a newer version of its record than `row` has: it is done
// where that has its changes already, ends in a conflict, or waits on. False when the sender is to find out.
bool settle_waiting_entry(db::StatementCache& sql, const StreamSpec& stream, OutboxEntry& entry, const SyncedRow& row,
                          const Json& record);

}  // namespace tavro
