#pragma once

#include <chrono>
#include <cstddef>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <unordered_set>
#include <vector>

#include "base/json.h"
#include "connections/stream_progress.h"
#include "runs/column_types.h"
#include "runs/kept_values.h"
#include "runs/reading.h"
#include "runs/record_mapping.h"
#include "runs/sealed_rows.h"

namespace tavro {

struct RunBasis;

// What became of the records of a run.
struct RunTally : RecordCounts {
    std::size_t rows_written = 0;  // each once, however many records had its key
    std::size_t rejected = 0;      // records without a key, and rows that the table refused
    Json rejects_sample = Json::array();
    std::map<std::string, std::string> refused = {};  // as in KnownRecords
    std::size_t to_read_again = 0;  // written back meanwhile, so that the next run must bring these records again
    bool is_cut = false;            // a cancel may have left some that were neither written nor rejected
};

// Brings the records of one run into the stream's table, and counts what became of them. A record or a row that cannot
// be written is a rejection, never a failure of the run.
class RecordLoader {
  public:
    // What the references name must outlive the loader. `reading` is told of each record, and `file_cells` is as
    // records_to_rows takes it.
    RecordLoader(const RunBasis& basis, const std::optional<CellFormat>& file_cells, Reading& reading, RunTally& tally);

    // The records are JSON texts. A few of their rows may wait for others, to be written together.
    void add(std::span<const std::string> records);
    // Writes the rows that wait. Whatever must see all rows of the run, as `ctx.query` does, calls this first.
    // (StreamRuns.AQueryOfTheScriptReadsAsTheCallerAndFindsTheLastBatch)
    void finish();

    // After the last record: what this run and those before it have learned.
    KnownRecords known_records();

  private:
    void add_rows(std::span<const std::string> records);
    std::vector<Json> table_rows(RowsResult& mapped) const;
    void write_chunk(std::span<const Json> rows);
    UpsertedRows write(std::span<const Json> rows);
    void count_written(std::span<const Json> rows);
    std::string id_of(const Json& row) const;
    void refuse(const Json& row, const Error& error);
    void reject(std::size_t count, Json sample);

    const RunBasis& basis_;
    const std::optional<CellFormat>& file_cells_;
    Reading& reading_;
    RunTally& tally_;
    std::optional<KeptValues> kept_values_;
    FittedRows fitted_;
    std::unordered_set<std::size_t> written_keys_;  // as hashes
    std::vector<Json> waiting_;
    std::size_t waiting_size_ = 0;  // of the records' texts
    std::chrono::steady_clock::time_point last_write_;
};

}  // namespace tavro
