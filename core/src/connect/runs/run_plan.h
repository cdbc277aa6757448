#pragma once

#include <cstdint>
#include <optional>

#include "base/error.h"
#include "connections/connection_snapshot.h"
#include "connections/stream_progress.h"
#include "policy/author.h"
#include "runs/record_mapping.h"
#include "store/store.h"

namespace tavro {

class ToolFields;

struct RunRequest {
    StreamKey key;
    bool dry_run = true;
    bool advance = false;                        // a clean real run moves the watermark
    std::optional<std::int64_t> max_pages = {};  // in place of the stream's own
    bool scheduled = false;                      // runs only while the stream's schedule is on
    ToolFields* fields = nullptr;                // learns from the records that the run reads
};

// A run cannot begin, and no later one will until somebody changes something.
class LastingRefusal : public Error {
  public:
    using Error::Error;
};

// It waits for a person who signs in, or enters other secrets.
class SignInNeeded : public LastingRefusal {
  public:
    using LastingRefusal::LastingRefusal;
};

// A scheduled run found its schedule switched off.
class ScheduleIsOff : public Error {
  public:
    ScheduleIsOff() : Error("the schedule was switched off") {}
};

// What a run works with, all read at one moment: the code that runs is the one that was checked, and the secrets are
// those of its addresses.
struct RunPlan {
    ConnectionSnapshot snapshot;
    std::vector<Author> authors;  // of the code
    StreamSpec stream;
    RecordMapping mapping;
    bool sealed;  // false for a plain table, in which nothing is marked seen or deleted
    unsigned call_budget;
};

// Checks that the stream exists, may write its table and, for a real run, had a clean dry run in this version. Refuses
// with one of the two errors above; a failure of the database stays what it is.
RunPlan plan_run(Store& store, const RunRequest& request);

}  // namespace tavro
