#include "runs/record_loader.h"

#include <algorithm>

#include "base/text.h"
#include "catalog/rows.h"
#include "runs/sealed_rows.h"

namespace tavro {

namespace {

// One write holds the workspace's writer for no more rows than these.
constexpr std::size_t kChunkRows = 1000;
constexpr std::size_t kMostSamples = 5, kReasonCharacters = 200;

}  // namespace

RecordLoader::RecordLoader(Target target) : target_(std::move(target)) {
    tally_.mapping_misses.resize(target_.mapping.columns.size());
}

void RecordLoader::write_batch(std::span<const std::string> records) {
    auto mapped = records_to_rows(target_.mapping, records);
    count_records(mapped);
    for (std::size_t first = 0; first < mapped.rows.size() && !target_.cancel.stop_requested(); first += kChunkRows)
        write_chunk(take_table_rows(mapped, first, std::min(first + kChunkRows, mapped.rows.size())));
}

void RecordLoader::count_records(const RowsResult& mapped) {
    tally_.fetched += mapped.count;
    for (std::size_t i = 0; i < mapped.misses.size(); ++i) tally_.mapping_misses[i] += mapped.misses[i];
    if (mapped.key_missing > 0)
        reject(mapped.key_missing, {{"reason", "key missing from the record"}, {"count", mapped.key_missing}});
    if (mapped.cursor_max) keep_greater_cursor(tally_.watermark_candidate, *mapped.cursor_max);
}

// The hashes and the other system values are computed here, before the writer is taken.
std::vector<Json> RecordLoader::take_table_rows(RowsResult& mapped, std::size_t first, std::size_t end) const {
    std::vector<Json> rows;
    rows.reserve(end - first);
    for (auto i = first; i < end; ++i) {
        std::optional<Json> raw;
        if (i < mapped.raws.size()) raw = std::move(mapped.raws[i]);
        Json& row = mapped.rows[i];
        rows.push_back(target_.sealed ? map_stream_record(target_.run, std::move(row), raw) : std::move(row));
    }
    return rows;
}

// A chunk that fails is repeated row by row, to find the rows that the table refuses and to keep the others.
void RecordLoader::write_chunk(std::span<const Json> rows) {
    try {
        write(rows);
        tally_.rows_written += rows.size();
    } catch (const RunIsOver&) {
        throw;
    } catch (const Error& error) {
        if (rows.size() == 1)
            return reject(1, {{"reason", first_chars(target_.mask(error.what()), kReasonCharacters)}});
        for (std::size_t i = 0; i < rows.size() && !target_.cancel.stop_requested(); ++i)
            write_chunk(rows.subspan(i, 1));
    }
}

void RecordLoader::write(std::span<const Json> rows) {
    if (target_.sealed) return sealed_rows_upsert(target_.caller, target_.run, rows, target_.dry_run);
    const auto& shape = target_.run.shape;
    upsert_rows(target_.caller, {.table = shape.target_table,
                                 .rows = rows,
                                 .key_columns = shape.key_columns,
                                 .action = "connector write",
                                 .most_rows = kChunkRows,
                                 .owner = shape.owner(),
                                 .dry_run = target_.dry_run});
}

void RecordLoader::reject(std::size_t count, Json sample) {
    tally_.rejected += count;
    if (tally_.rejects_sample.size() < kMostSamples) tally_.rejects_sample.push_back(std::move(sample));
}

}  // namespace tavro
