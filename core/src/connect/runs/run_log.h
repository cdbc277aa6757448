#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "connections/stream_progress.h"
#include "definitions/visible_streams.h"
#include "policy/caller.h"
#include "runs/run_result.h"
#include "store/store.h"

// The log of runs. Every run, dry or real, leaves one entry, which says "running" until the run closes it.
namespace tavro {

// The common table `streams` of a recursive query: the connector and the stream of all runs. It goes from one to the
// next through the index of the log, which has a row for every run of years.
inline constexpr std::string_view kStreamsWithRuns = R"sql(streams(connector, stream) AS (
    SELECT * FROM (SELECT connector, stream FROM _tavro_connector_runs ORDER BY connector, stream LIMIT 1)
    UNION ALL
    SELECT n.connector, n.stream FROM streams s JOIN _tavro_connector_runs n ON n.id=coalesce(
        (SELECT id FROM _tavro_connector_runs WHERE connector=s.connector AND stream>s.stream ORDER BY stream LIMIT 1),
        (SELECT id FROM _tavro_connector_runs WHERE connector>s.connector ORDER BY connector, stream LIMIT 1))))sql";

struct OpenedRun {
    std::int64_t id;
    std::string started;  // as SQL writes a time
};
// `table` is the one that the run fills, or would fill.
OpenedRun record_run_start(Store& store, const std::string& actor, const StreamKey& key, std::string_view table,
                           std::int64_t version, bool dry_run);

// The stream as the last real run on the connection found it.
std::optional<StreamSpec> stream_of_last_run(db::Connection& db, const StreamKey& key);

void record_run_end(Store& store, const std::string& actor, const RunResult& result);

// A real run that nobody looks on to could not begin. Without an entry, the last good run would seem to be the last.
void record_refused_run(Store& store, const std::string& actor, const StreamKey& key, std::string_view reason,
                        std::string_view cause);

// Whether an earlier full read missed nearly all rows of the stream's table too, and none has brought them since.
bool rows_were_held_back(db::Connection& db, const StreamKey& key);

struct HeldBackRows {
    StreamKey key;
    std::int64_t rows;
};
std::vector<HeldBackRows> rows_held_back(db::Connection& db, const VisibleStreams& visible);

// For the opening of a workspace: ends the entries of the runs that went on when an earlier process ended.
void close_interrupted_runs(db::Connection& db);

// The connections whose last run brought fields for which the stream's table has no column.
struct UnmappedFields {
    StreamKey key;
    std::vector<std::string> fields;
};
std::vector<UnmappedFields> unmapped_fields(db::Connection& db, const VisibleStreams& visible);

struct RunFilter {
    std::optional<std::string> connector;
    std::optional<std::string> stream;
    std::int64_t limit;  // held between 1 and 200
};
// {runs}, newest first, of the streams that the person is shown. Needs `read`.
Json connector_run_list(const Caller& caller, const RunFilter& filter);

}  // namespace tavro
