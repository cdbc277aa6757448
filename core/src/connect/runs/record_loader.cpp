#include "runs/record_loader.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/text.h"
#include "catalog/row_refusal.h"
#include "catalog/rows.h"
#include "guard/errors.h"
#include "runs/run_steps.h"
#include "runs/stream_records.h"

namespace tavro {

namespace {

// One write holds the workspace's writer for no more rows than these.
constexpr std::size_t kChunkRows = 1000;
// What a script emits record by record is written together, but waits neither for long nor with more text than this.
constexpr std::size_t kMostWaiting = 256 * 1024;
constexpr std::chrono::milliseconds kLongestWait{500};
constexpr std::size_t kMostSamples = 5, kReasonCharacters = 200;

}  // namespace

RecordLoader::RecordLoader(const RunBasis& basis, const std::optional<CellFormat>& file_cells, Reading& reading,
                           RunTally& tally)
    : basis_(basis), file_cells_(file_cells), reading_(reading), tally_(tally), fitted_(basis) {
    tally_.misses.resize(basis.plan.mapping.columns.size());
    tally_.left_out.resize(basis.plan.mapping.columns.size());
    if (basis.request.dry_run) return;
    if (!basis.before.begins_anew()) tally_.refused = basis.before.records.refused;
    if (basis.plan.sealed) kept_values_.emplace(basis);
}

void RecordLoader::add(std::span<const std::string> records) {
    for (; !records.empty(); records = records.subspan(std::min(kChunkRows, records.size())))
        add_rows(records.first(std::min(kChunkRows, records.size())));
}

void RecordLoader::add_rows(std::span<const std::string> records) {
    const auto key_missing = tally_.key_missing;
    auto mapped = records_to_rows(basis_.plan.mapping, records, file_cells_, std::move(tally_));
    static_cast<RecordCounts&>(tally_) = std::move(mapped);
    if (const auto count = tally_.key_missing - key_missing; count > 0)
        reject(count, {{"reason", "key missing from the record"}, {"count", count}});
    reading_.emitted(mapped);
    std::ranges::move(table_rows(mapped), std::back_inserter(waiting_));
    for (const auto& record : records) waiting_size_ += record.size();
    if (waiting_.size() >= kChunkRows || waiting_size_ >= kMostWaiting ||
        std::chrono::steady_clock::now() - last_write_ > kLongestWait)
        finish();
}

// Rows whose writing fails go on waiting, so that nobody takes the run for whole.
void RecordLoader::finish() {
    if (waiting_.empty()) return;
    for (const auto& field : fitted_.fit(waiting_)) tally_.note_unmapped(field);
    if (kept_values_) kept_values_->leave_out(mapping_never_matched(basis_.plan.mapping, tally_), waiting_);
    for (std::span<const Json> rest = waiting_; !rest.empty() && !basis_.provider.cancel.stop_requested();
         rest = rest.subspan(std::min(kChunkRows, rest.size())))
        write_chunk(rest.first(std::min(kChunkRows, rest.size())));
    tally_.is_cut |= basis_.provider.cancel.stop_requested();
    waiting_.clear();
    waiting_size_ = 0;
    last_write_ = std::chrono::steady_clock::now();
}

KnownRecords RecordLoader::known_records() {
    finish();
    auto known = basis_.before.records;
    known.refused = tally_.refused;
    if (kept_values_) known.absent_fields = kept_values_->absent_fields();
    if (!known.fields && basis_.before.begins_anew()) known.fields.emplace();
    for (std::size_t i = 0; known.fields && i < basis_.plan.mapping.columns.size(); ++i) {
        const auto& column = basis_.plan.mapping.columns[i];
        const bool is_given = tally_.misses[i] < tally_.fetched;
        if (is_given || contains(known.absent_fields, column.name))
            known.fields->try_emplace(column.path).first->second |= is_given && tally_.left_out[i];
    }
    return known;
}

// The hashes and the other system values are computed here, before the writer is taken.
std::vector<Json> RecordLoader::table_rows(RowsResult& mapped) const {
    if (!basis_.plan.sealed) return std::move(mapped.rows);
    std::vector<Json> rows;
    rows.reserve(mapped.rows.size());
    for (std::size_t i = 0; i < mapped.rows.size(); ++i) {
        std::optional<Json> raw;
        if (i < mapped.raws.size()) raw = std::move(mapped.raws[i]);
        rows.push_back(map_stream_record(basis_.run, std::move(mapped.rows[i]), raw));
    }
    return rows;
}

// A chunk that fails is repeated row by row, to find the rows that the table refuses and to keep the others.
void RecordLoader::write_chunk(std::span<const Json> rows) {
    try {
        while (!rows.empty() && !basis_.provider.cancel.stop_requested()) {
            const auto written = write(rows);
            count_written(rows.first(written.count));
            tally_.to_read_again += written.to_read_again;
            rows = rows.subspan(written.count);
        }
    } catch (const RunIsOver&) {
        throw;
    } catch (const Error& error) {
        // A full disk or the drop of the table is no fault of the records: the run fails, and the next one reads them
        // again.
        if (is_unfinished(error)) throw;
        if (rows.size() == 1) return refuse(rows[0], error);
        for (std::size_t i = 0; i < rows.size() && !basis_.provider.cancel.stop_requested(); ++i)
            write_chunk(rows.subspan(i, 1));
    }
}

UpsertedRows RecordLoader::write(std::span<const Json> rows) {
    if (basis_.plan.sealed) return sealed_rows_upsert(basis_.caller, basis_.run, rows, basis_.request.dry_run);
    const auto& shape = basis_.run.shape;
    upsert_rows(basis_.caller, {.table = shape.target_table,
                                .rows = rows,
                                .key_columns = shape.key_columns,
                                .action = "connector write",
                                .owner = shape.owner(),
                                .dry_run = basis_.request.dry_run});
    return {rows.size()};
}

// The key as `_source_id` has it, which a plain table lacks. A dry run leaves a key empty that its column does not take
// yet.
std::string RecordLoader::id_of(const Json& row) const {
    const auto& id = member(row, "_source_id");
    return id.is_string() ? id.get<std::string>() : record_id(basis_.run.shape, row);
}

void RecordLoader::count_written(std::span<const Json> rows) {
    for (const auto& row : rows) {
        const auto id = id_of(row);
        tally_.refused.erase(id);
        tally_.rows_written += written_keys_.insert(std::hash<std::string>()(id)).second;
    }
}

void RecordLoader::refuse(const Json& row, const Error& error) {
    const auto id = id_of(row);
    const auto refusal = refused_value(*store_reader(basis_.caller.store), basis_.run.shape.target_table, row);
    const std::string reason(first_chars(basis_.provider.masked(refusal.value_or(error.what())), kReasonCharacters));
    tally_.refused[id] = reason;
    reject(1, {{"reason", reason}, {"key", id}});
}

void RecordLoader::reject(std::size_t count, Json sample) {
    tally_.rejected += count;
    if (tally_.rejects_sample.size() < kMostSamples) tally_.rejects_sample.push_back(std::move(sample));
}

}  // namespace tavro
