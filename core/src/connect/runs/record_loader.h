#pragma once

#include <cstddef>
#include <functional>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "base/json.h"
#include "catalog/stream_records.h"
#include "policy/caller.h"
#include "runs/record_mapping.h"

namespace tavro {

struct RunTally {
    std::size_t fetched = 0;
    std::size_t rows_written = 0;
    std::size_t rejected = 0;  // records without a key, and rows that the table refused
    Json rejects_sample = Json::array();
    std::optional<Json> watermark_candidate;
    std::vector<std::size_t> mapping_misses;  // for each mapped column
};

// Brings the records of one run into the stream's table, batch by batch, and counts what became of them. A record or a
// row that cannot be written is a rejection, never a failure of the run. For the script's thread alone.
class RecordLoader {
  public:
    // What the references name must outlive the loader.
    struct Target {
        const Caller& caller;
        const StreamRun& run;
        const RecordMapping& mapping;
        bool sealed;  // a table that is not gets plain rows, by the stream's key columns
        bool dry_run;
        std::function<std::string(const std::string&)> mask;  // removes secrets from the reason of a rejection
        std::stop_token cancel;                               // drops the rest of a batch
    };
    explicit RecordLoader(Target target);

    // The records are JSON texts. They are in the table when this returns.
    void write_batch(std::span<const std::string> records);

    const RunTally& tally() const { return tally_; }
    // Whether a cancel left records that were neither written nor rejected.
    bool dropped_rows() const { return tally_.rows_written + tally_.rejected < tally_.fetched; }

  private:
    void count_records(const RowsResult& mapped);
    std::vector<Json> take_table_rows(RowsResult& mapped, std::size_t first, std::size_t end) const;
    void write_chunk(std::span<const Json> rows);
    void write(std::span<const Json> rows);
    void reject(std::size_t count, Json sample);

    const Target target_;
    RunTally tally_;
};

}  // namespace tavro
