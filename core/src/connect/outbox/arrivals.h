#pragma once

#include "catalog/stream_tables.h"
#include "outbox/payload.h"
#include "outbox/rows.h"

// A run may hold its copy of a record for hours before it stores it. Meanwhile the row can get a newer version: from
// the answer to a write, or from a person who settles a conflict. Only these functions decide which of two versions of
// a record is the newer one.
namespace tavro {

struct StreamRun {
    const StreamSpec& shape;
    std::string connection;
    std::int64_t id;
    std::string time;  // as SQL writes it, one for the whole run
};

// How the copy that a run brings stands to the version that Tavro knows.
enum class Arrival {
    known,  // the same version, or an older one
    newer,
    unclear,  // it was read before or after that version came about: the next run brings what counts
};
Arrival arrival_of(db::StatementCache& sql, const StreamRun& run, const RowKey& row, const RecordVersion& known,
                   const Json& record);

// A version of this row's record has come from the provider by another way than a run.
void note_version(db::StatementCache& sql, std::string_view table, const RowKey& row);

// The row is about to get a newer one from a run.
void forget_version(db::StatementCache& sql, std::string_view table, const RowKey& row);

// Drops the notes once no run goes on that began before them.
void forget_versions(db::Connection& db);

// The SQL condition that no such version has come since the run began, for a statement on the rows of the run's table.
std::string no_version_noted(const StreamRun& run);

}  // namespace tavro
