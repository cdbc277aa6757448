#pragma once

#include "outbox/arrivals.h"
#include "outbox/entry.h"

// The provider changed a record while a change of its row was waiting. A run or the sender finds that out, and neither
// version wins until a person decides. A `record` here is a row as `map_stream_record` makes it.
namespace tavro {

// Whether the provider's record is still the version on which the entry's update was made. Where the record has another
// hash, as when a moment is written in another form or `fetch` gives fewer columns, the values decide that the record
// has in `columns`.
bool is_fresh(db::StatementCache& sql, const OutboxEntry& entry, const StreamSpec& stream, const Json& record,
              const std::vector<std::string>& columns);

// The changes of a finished entry that the provider does not have: the deferred ones, and those that the answered
// values show to be missing. The latter joined after a try that looked refused although the provider had acted on it,
// so that the provider only repeated its answer.
ColumnChanges changes_not_taken(const OutboxEntry& entry, const Json& answered);

// Fails the entry, with the provider's version in its payload, and then marks its row.
void mark_conflict(db::StatementCache& sql, const OutboxEntry& entry, const Json& record);

// Whether the provider's record has all that the entry would change: somebody made the same change, or the answer to an
// earlier try was lost.
bool has_changes(const OutboxEntry& entry, const Json& record);

// What becomes of a record that a run brought and did not write, because its row waits for the provider, or got another
// version since the run began. The entry of a waiting row ends here when the record has its changes already, or in a
// conflict. A conflict takes the newer version, because no later run may bring it again.
enum class Unwritten {
    settled,
    is_newer,    // than what the row holds, so it is written after all
    read_again,  // by the next run: which version is the newer one will be clear by then
};
Unwritten judge_unwritten(db::StatementCache& sql, const StreamRun& run, const Json& record);

}  // namespace tavro
