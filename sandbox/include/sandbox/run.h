#pragma once

#include <chrono>
#include <cstddef>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/memory_shares.h"
#include "sandbox/error.h"

namespace tavro::sandbox {

// One call of a script to its provider. `query` and `body` are JSON texts, "null" where the script gave none.
struct HttpRequest {
    std::string method;
    std::string path;
    std::string query;
    std::string body;
};

struct HttpAnswer {
    std::string members;  // the JSON text of an object: what the script gets
    // The answer's body. It becomes the member `text` and, where it is JSON, its value becomes `json`, so that the
    // script gets each number as the provider wrote it.
    std::string body = {};
    bool is_json = false;
};

// The functions through which a script reaches the world. They answer JSON texts and report a failure by throwing a
// std::exception, whose text the script gets. An AnsweredFailure is for HostHttpFn.

// Called by several threads at once for `ctx.http.many`. Where the `data` of an answer is null, the script finds its
// `json` there.
using HostHttpFn = std::function<HttpAnswer(const HttpRequest& request)>;
// The parameters are the JSON text of what the script gave.
using HostQueryFn = std::function<std::string(const std::string& sql, const std::string& parameters)>;
// What the script gave to `ctx.csv.parse`. All but the text are empty where it gave none.
struct CsvRequest {
    std::string text;
    std::string delimiter;
    std::string decimal;
    std::string date_order;
    std::string header_line, lines_below;
};
// Computes on the script's thread, so the limits of the script hold for it too. It calls `at_work` again and again with
// the memory that it holds, and `give` with the JSON text of a list of the next records. Both throw once the script has
// to end.
using HostCsvFn = std::function<void(CsvRequest request, const std::function<void(std::size_t held)>& at_work,
                                     const std::function<void(const std::string& records)>& give)>;
// Removes secrets from a text that people may read.
using HostTextFn = std::function<std::string(const std::string& text)>;
// Takes the JSON texts of some records of a `ctx.emit`, in their order. What it throws ends the run with that error.
using RecordSink = std::function<void(std::vector<std::string> records)>;

// That one script may emit.
inline constexpr std::size_t kMostRecords = 100'000;
// Of what a script and the host on its behalf hold together.
inline constexpr std::size_t kUsualMemoryLimit = 256 << 20;

struct SandboxOptions {
    MemoryOwner memory;                          // whose share the script's memory counts towards
    std::string connection;                      // ctx.connection
    std::optional<std::string> cursor;           // ctx.cursor
    std::optional<std::string> state;            // ctx.state.get()
    std::optional<std::string> write_payload;    // JSON text, parsed as ctx.write
    std::optional<std::string> idempotency_key;  // ctx.idempotencyKey
    std::optional<std::string> params;           // ctx.params
    HostHttpFn http;
    HostTextFn text;
    std::stop_token cancel;
    unsigned call_budget = 0;
    HostQueryFn query;
    RecordSink sink;
    bool dry_run = false;  // ctx.dryRun
    // ctx.cursorMoved: whether a run that ended now would leave the next one something later to begin with. True where
    // absent.
    std::function<bool()> cursor_moved;
    HostCsvFn csv;
    // Of computing time, and compiling the code is part of it. Waiting for the functions above, or for memory, is free,
    // but what `query` and `csv` compute on this thread counts, because nothing else limits how often a script calls
    // them.
    std::chrono::milliseconds time_limit{30'000};
    std::size_t memory_limit = kUsualMemoryLimit;
};

struct Outcome {
    std::vector<std::string> records;  // JSON texts: what no sink took, and what `run` returned
    // Counts their memory towards the owner's share.
    std::shared_ptr<const HeldShare> share;
    std::vector<std::string> log;      // the first 20 calls of ctx.log, each the JSON text of its arguments, cut
    std::optional<std::string> state;  // what the script set, even if it failed later
    bool complete = true;              // the script ran to its end
    // Why the provider may have more records than the script could ask for, as the script said.
    std::optional<std::string> more_records = {};
    std::optional<std::string> error;  // absent also where the call budget or the number of records ended the run
    std::string thrown;                // as in ScriptError; it may hold secrets, so it is shown to nobody
    unsigned calls = 0;
    std::map<int, unsigned> statuses;  // HTTP status to number of answers; 0 for calls that failed without one
};

// Runs the function `run(ctx)` that the code defines, on the calling thread, in an engine of its own. A failure of the
// script is part of the outcome. Throws only where the engine cannot start.
//
// The script waits where its owner's share of the memory is full. So the calling thread must not hold what others need
// to come to their end, such as a workspace's writer.
//
// The thread needs 2 MB of free stack: the engine takes up to 1 MB, and the functions above run on top of that.
Outcome run_script(std::string_view code, const SandboxOptions& options);

}  // namespace tavro::sandbox
