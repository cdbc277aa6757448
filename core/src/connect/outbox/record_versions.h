#pragma once

#include "outbox/entry.h"

// Which of two versions of a record is the newer one. A service may answer from a replica or a cache that lags behind,
// and a row can get a version by another way than a run: from the answer to a write, or from a person who settles a
// conflict. What a run brings is judged in runs/arrivals.h.
namespace tavro {

// In SQL. Where no time tells the versions apart, a copy with the earlier values is stale for so long, and later a
// colleague has brought them back.
inline constexpr const char* kUsualLag = "'5 minutes'";

bool is_same_version(const RecordVersion& a, const RecordVersion& b);
// Whether the provider's own times say that the first version is the newer one.
bool is_later(const RecordVersion& version, const RecordVersion& other);

// Whether the copy of its record that a service shows is older than the version that Tavro knows.
bool is_older_copy(db::StatementCache& sql, std::string_view table, const RowKey& row, const RecordVersion& known,
                   const Json& record);

// Whether the row had one of these values, {column: value}, until lately, so that an older copy of its record still
// shows it.
bool had_lately(db::StatementCache& sql, std::string_view table, const RowKey& row, const Json& values);

// Whether the row may hold a newer version of its record than the service's answer to the entry. A run may have written
// the row since the entry was made, and where that was an older copy, the next run brings what counts.
bool may_be_newer(db::StatementCache& sql, const OutboxEntry& entry, const SyncedRow& row, const Json& answer);

// A version of this row's record has come from the provider by another way than a run.
void note_version(db::StatementCache& sql, std::string_view table, const RowKey& row);

// Drops the notes that decide nothing any more.
void forget_versions(db::Connection& db);

}  // namespace tavro
